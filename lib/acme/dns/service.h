// The half that all built-in DNS providers share. It finds a name's zone and remembers what was
// laid; a subclass speaks to one service, in three operations.
//
// A zone is remembered for the very domain that it was found for, and not for the names below it,
// which may be delegated to a zone of their own.
#pragma once

#include "acme/http.h"
#include "zacme/zacme_dns.h"

namespace zrt::acme {

inline constexpr ErrorCode kDnsCredential{"zrt.acme.dns", ZACME_DNS_ERROR_CREDENTIAL};
inline constexpr ErrorCode kDnsZone{"zrt.acme.dns", ZACME_DNS_ERROR_ZONE};
inline constexpr ErrorCode kDnsProtocol{"zrt.acme.dns", ZACME_DNS_ERROR_PROTOCOL};

// One TXT value under one name. No name ends in a dot.
struct DnsRecord {
  std::string_view name;
  std::string_view value;
  std::string_view zone;
  std::string_view zoneId;  // What `findZone` gave.

  // The name less its zone.
  std::string_view relativeName() const { return name.substr(0, name.size() - zone.size() - 1); }
};

// A request's target with a name or an id in it, which is percent-encoded.
inline StringBuilder pathWith(std::string_view before, std::string_view name,
                              std::string_view after) {
  StringBuilder path;
  path.append(before);
  appendPercentEncoded(path, name);
  path.append(after);
  return path;
}

class DnsService {
 public:
  struct Settings {
    cstr id;        // A constant.
    cstr endpoint;  // The rest is copied.
    cstr keyId;     // May be null.
    cstr secret;
    bool asksForTopLevel;  // Whether the search for a zone goes on to "com".
  };

  virtual ~DnsService() { zacmeHttpUnit(&http_); }

  // Fills in a provider that owns the service. A null service has failed to allocate.
  static bool install(Owned<DnsService> service, const Settings& settings, znetengine* borrowed,
                      zacmednsprovider& provider);
  static void uninstall(zacmednsprovider* provider);

 protected:
  enum class Lookup { kFound, kAbsent, kFailed };

  // All of them may leave an error behind although they succeed.

  // Whether `record.zone` is a zone of this account. kAbsent moves on to its parent.
  virtual Lookup findZone(const DnsRecord& record, StringBuilder& zoneId) = 0;
  // Adds the value beside the name's others. `recordId` is kept for `erase`, and may stay empty.
  virtual bool lay(const DnsRecord& record, StringBuilder& recordId) = 0;
  // True if the value is gone, whoever removed it.
  virtual bool erase(const DnsRecord& record, std::string_view recordId) = 0;

  // For an answer that refuses a request: gives `failRefused` the service's own words.
  virtual Failed explain(const Response& response) const = 0;

  // Over HTTPS to the endpoint: `request.url` is only the path, with its query. False for a refusal
  // too. If there is no answer at all, its status is 0.
  [[nodiscard]] bool send(Request request, Response& response);
  // Without a code the answer isn't the service's, but perhaps a proxy's.
  static Failed failRefused(const Response& response, std::string_view code,
                            std::string_view message);

  std::string_view endpoint() const { return endpoint_.get(); }
  std::string_view keyId() const { return keyId_.get(); }
  std::string_view secret() const { return secret_.get(); }

 private:
  struct Zone {
    Owned<char> domain;  // A record's name less its first label.
    size_t nameSize;     // The zone's name is this much of the domain's end.
    StringBuilder id;
  };
  struct Laid {
    Owned<char> name;
    Owned<char> value;
    StringBuilder id;
  };

  bool add(std::string_view name, std::string_view value);
  bool tryToAdd(std::string_view name, std::string_view value);
  bool remove(std::string_view name, std::string_view value);
  // Fills in the record's zone.
  bool locate(DnsRecord& record);
  bool discover(DnsRecord record, std::string_view domain);

  cstr id_;
  zacmehttp http_{};
  Owned<char> endpoint_;
  Owned<char> keyId_;
  SecretText secret_;
  bool asksForTopLevel_ = false;
  Vector<Zone> zones_;
  Vector<Laid> laid_;
};

}  // namespace zrt::acme
