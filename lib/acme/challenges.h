// Proving control of an order's domains with TXT records (dns-01). The records live as long as this
// object, so no way out of an issuance leaves one behind.
#pragma once

#include "acme/csr.h"
#include "acme/signed_request.h"

namespace zrt::acme {

class Challenges {
 public:
  // The domains are those of the order, each once.
  Challenges(zacmeclient& client, const zacmednsprovider& provider, Domains domains)
      : client_(client), provider_(const_cast<zacmednsprovider&>(provider)), domains_(domains) {}
  Challenges(const Challenges&) = delete;
  ~Challenges();

  // Lays the record for the order's authorization with this index, unless that is valid already.
  [[nodiscard]] bool prepare(unsigned index, std::string_view authorizationUrl);
  // Once all are laid: waits until they show, has the CA look at each, and waits for its verdict.
  [[nodiscard]] bool answer();

 private:
  struct Record {
    Slot authorizationUrl;
    Slot challengeUrl;
    StringBuilder name;
    StringBuilder value;
  };

  std::string_view orderedDomain(unsigned index, std::string_view identifier) const;
  bool describe(Json challenge, Record& record) const;
  bool lay(const Record& record);
  void awaitRecords();
  bool remove(const Record& record);
  bool call(zacmednsaddproc callback, const Record& record);
  Failed failRefused(const Record& record, cstr status);

  zacmeclient& client_;
  zacmednsprovider& provider_;
  Domains domains_;
  Vector<Record> laid_;
};

}  // namespace zrt::acme
