// The waits of an issuance, none of which goes beyond the client's deadline for it.
#pragma once

#include "acme/signed_request.h"

namespace zrt::acme {

// The time that the client is given for an issuance, or for its own creation.
class Budget {
 public:
  explicit Budget(zacmeclient& client) : client_(client) {
    client.bIssueDeadline = client.uIssueTimeoutUs != 0;
    client.IssueDeadline = zrtDeadlineAfter(client.uIssueTimeoutUs);
  }
  Budget(const Budget&) = delete;
  ~Budget() { client_.bIssueDeadline = false; }

 private:
  zacmeclient& client_;
};

inline zdeadline deadlineOf(const zacmeclient& client) {
  return client.bIssueDeadline ? client.IssueDeadline : ZRT_DEADLINE_NEVER;
}

// Whether there is nothing left to wait for.
inline bool isOver(const zacmeclient& client, zdeadline deadline) {
  return zrtCancelRequested(client.pCancel) || zrtDeadlineExpired(deadline);
}

// Ends early when the client is cancelled.
void pause(const zacmeclient& client, uint64 milliseconds);

// Until one of the client's resolvers has the value, or the time for that is up.
void awaitRecord(const zacmeclient& client, cstr name, std::string_view value, zdeadline deadline);

// An authorization or an order, when the CA has made up its mind about it.
struct Settled {
  bool is(std::string_view wanted) const { return status == wanted; }

  Slot status = "null";  // Stays so, with the current error set, if it never has.
  Slot finalizeUrl = "";
};

[[nodiscard]] Settled poll(zacmeclient& client, std::string_view url);

}  // namespace zrt::acme
