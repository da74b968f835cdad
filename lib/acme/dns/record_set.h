// For the services that keep all TXT values of a name in one record set, which is only ever written
// whole. Adding and removing a value first read the set, so that the other values stay.
#pragma once

#include "acme/dns/service.h"

namespace zrt::acme {

struct RecordSet {
  // As a zone file has them: in double quotes. None if the name has no set.
  Vector<Owned<char>> values;
  int64 ttl = 60;
  StringBuilder id;  // If the service has one for it.

  [[nodiscard]] bool add(std::string_view value);
};

class RecordSetService : public DnsService {
 protected:
  virtual bool read(const DnsRecord& record, RecordSet& set) = 0;
  // Creates the set, or replaces it.
  virtual bool write(const DnsRecord& record, const RecordSet& set) = 0;
  // For a set just as it was read.
  virtual bool drop(const DnsRecord& record, const RecordSet& set) = 0;

 private:
  bool lay(const DnsRecord& record, StringBuilder& recordId) final;
  bool erase(const DnsRecord& record, std::string_view recordId) final;
};

// Whether `answered`, which ends in a dot, is that name.
bool isAbsoluteName(std::string_view answered, std::string_view name);

}  // namespace zrt::acme
