// The waits of an issuance, none of which goes beyond the client's deadline for it.
#pragma once

#include "acme/signed_request.h"

namespace zrt::acme {

void pause(const zacmeclient& client, uint32 milliseconds);

// Until one of the client's resolvers has the value, or the time for that is up.
void awaitPropagation(const zacmeclient& client, cstr name, std::string_view value);

// An authorization or an order, when the CA has made up its mind about it.
struct Settled {
  bool is(std::string_view wanted) const { return status == wanted; }

  Slot status = "null";  // Stays so, with the current error set, if it never has.
  Slot finalizeUrl = "";
};

[[nodiscard]] Settled poll(zacmeclient& client, std::string_view url);

}  // namespace zrt::acme
