/*
 * Connects the C provider callbacks to a `DnsService` and keeps the state that its subclasses
 * share. An add finds the zone for the name, from memory or by asking the service for ever shorter
 * parents, then lays the record and remembers it. A remove works only on what was remembered.
 * Subclasses send their requests through `send`, which turns refusals into readable errors by way
 * of `explain` and `failRefused`.
 */
#include "acme/dns/service.h"

#include "zrt/core/ascii.h"
#include "zrt/core/concat.h"

namespace zrt::acme {
namespace {

constexpr ErrorCode kArgument{"zrt.acme.dns", ZACME_DNS_ERROR_ARGUMENT};
constexpr cstr kProviderIds[] = {"ali", "cf", "tencent", "aws", "huawei"};
constexpr size_t kMaxName = 255;
constexpr size_t kMaxValue = 200;
// A word of 39 characters still passes, one of 40 is replaced.
constexpr size_t kLongWord = 40;

// What an operator doesn't read out of some answers.
constexpr struct {
  // Searched for in the finished text, where code and message are joined by ": ". An entry can
  // thus span both, which tells apart two causes that share a code.
  std::string_view answer;
  cstr meaning;
} kMeanings[] = {
    // Alibaba Cloud's.
    {"SignatureDoesNotMatch: Specified", "wrong secret"},
    {"InvalidTimeStamp", "wrong clock"},
    {"InvalidDomainName.NoExist", "not in this account"},
    // Amazon's.
    {"InvalidClientTokenId", "wrong key id"},
    {"SignatureDoesNotMatch: Signature", "wrong clock"},
    // Tencent Cloud's.
    {"AuthFailure.SignatureFailure", "wrong secret"},
    {"AuthFailure.SignatureExpire", "wrong clock"},
    // Huawei Cloud's.
    {"verify aksk signature", "wrong secret"},
};

// Empty for a single label.
std::string_view parentOf(std::string_view name) {
  // "_acme-challenge.example.com" gives "example.com", and "com" gives nothing. A leading dot also
  // gives nothing.
  size_t dot = name.find('.');
  return dot == name.npos || dot == 0 ? "" : name.substr(dot + 1);
}

// Services repeat what was signed, and sometimes the signature. That follows on further lines, or
// is a word longer than any that is meant to be read.
void appendHarmless(StringBuilder& out, std::string_view message) {
  // The byte is taken as unsigned, because a signed char would make the bytes of UTF-8 letters
  // negative and end the line there.
  auto endsLine = [](uint8 c) { return c < ' '; };
  auto isInWord = [](char c) { return ascii::isAlnum(c) || c == '-' || c == '_'; };
  std::string_view rest(message.begin(), std::ranges::find_if(message, endsLine));
  while (!rest.empty()) {
    // Each turn takes one word and the character after it. In "hash 9f…, retry" with 64 hex
    // digits, "hash" and its space are copied, the digits become "...", and the comma follows. Two
    // separators in a row just make an empty word.
    size_t size = std::ranges::find_if_not(rest, isInWord) - rest.begin();
    out.append(size < kLongWord ? rest.substr(0, size) : "...");
    out.append(rest.substr(size, 1));
    rest.remove_prefix(std::min(size + 1, rest.size()));
  }
}

}  // namespace

bool DnsService::install(Owned<DnsService> service, const Settings& settings, znetengine* borrowed,
                         zacmednsprovider& provider) {
  if (!service) return false;
  service->id_ = settings.id;
  service->endpoint_ = concat({settings.endpoint});
  service->keyId_ = concat({settings.keyId ? settings.keyId : ""});
  service->secret_.reset(concat({settings.secret}).release());
  service->asksForTopLevel_ = settings.asksForTopLevel;
  // The provider is filled in only after this, so a failure leaves it untouched and the service is
  // freed with its owner.
  if (!service->endpoint_ || !service->keyId_ || !service->secret_ ||
      !zacmeHttpInit(&service->http_, borrowed, nullptr, 0)) {
    return false;
  }
  provider = {.sId = settings.id, .pContext = service.release()};
  provider.Add = [](zacmednsprovider* self, zstrview name, zstrview value) -> bool {
    if (!self || !self->pContext) return fail(ZERR_STATE);
    return static_cast<DnsService*>(self->pContext)->add(asText(name), asText(value));
  };
  provider.Remove = [](zacmednsprovider* self, zstrview name, zstrview value) -> bool {
    if (!self || !self->pContext) return fail(ZERR_STATE);
    return static_cast<DnsService*>(self->pContext)->remove(asText(name), asText(value));
  };
  return true;
}

void DnsService::uninstall(zacmednsprovider* provider) {
  // The context is cleared, so a later Add or Remove fails with ZERR_STATE and doesn't reach a
  // destroyed service.
  if (provider) destroy(static_cast<DnsService*>(std::exchange(provider->pContext, nullptr)));
}

bool DnsService::send(Request request, Response& response) {
  Owned<char> url = concat({"https://", endpoint(), request.url});
  if (!url) return false;
  request.url = url.get();
  // An answer with an error status is explained but kept, so that the caller can still look at its
  // status.
  if (exchange(http_, request, response)) return response.successful() || explain(response);
  response = {};
  return false;
}

Failed DnsService::failRefused(const Response& response, std::string_view code,
                               std::string_view message) {
  StringBuilder text;
  if (code.empty()) {
    text.appendFormat("status=%u ", response.status);
    // Without a code, the start of the raw body stands in for the message.
    message = response.body.view();
  } else {
    append(text, {code, message.empty() ? "" : ": "});
  }
  appendHarmless(text, message);
  for (const auto& known : kMeanings) {
    if (text.view().find(known.answer) != std::string_view::npos) {
      append(text, {" (", known.meaning, ")"});
    }
  }
  return kDnsProtocol.fail(ZERR_PROTOCOL, "%s", text.c_str());
}

bool DnsService::discover(DnsRecord record, std::string_view domain) {
  for (record.zone = domain;;) {
    // Made anew for each candidate, so an id from an earlier lookup can't linger. It stores the
    // full domain, but only the length of the zone's name.
    Zone zone{concat({domain}), record.zone.size()};
    Lookup lookup = zone.domain ? findZone(record, zone.id) : Lookup::kFailed;
    if (lookup == Lookup::kFound) return !zone.id.failed() && zones_.push(std::move(zone));
    record.zone = parentOf(record.zone);
    // For a.example.com the candidates are a.example.com and example.com, and then com only if
    // `asksForTopLevel_` is set.
    bool exhausted = (asksForTopLevel_ ? record.zone : parentOf(record.zone)).empty();
    if (lookup == Lookup::kFailed) return false;
    if (exhausted) {
      // False either way. An error that a lookup left behind is kept, as it says more than this
      // one.
      return !zrtGetError() && kDnsZone.fail(ZERR_NOT_FOUND, "the account shows no zone for it");
    }
  }
}

bool DnsService::locate(DnsRecord& record) {
  std::string_view domain = parentOf(record.name);
  if (domain.empty()) return false;
  Zone* zone = std::find_if(zones_.begin(), zones_.end(),
                            [&](const Zone& known) { return domain == known.domain.get(); });
  if (zone == zones_.end()) {
    if (!discover(record, domain)) return false;
    zone = &zones_.back();
  }
  record.zone = domain.substr(domain.size() - zone->nameSize);
  // Borrowed from the entry in `zones_`, so the record is meant for the current operation only.
  record.zoneId = zone->id.view();
  return true;
}

bool DnsService::add(std::string_view name, std::string_view value) {
  FreshError fresh;
  if (tryToAdd(name, value)) {
    // A step that succeeded may still have left an error.
    zrtClearError();
    return true;
  }
  Owned<char> message = concat({"acme dns_", id_, " can't set ", name});
  return message && wrap({.Kind = ZERR_PROTOCOL,
                          .Code = kDnsProtocol.code,
                          .Domain = kDnsProtocol.domain,
                          .Message = message.get()});
}

bool DnsService::tryToAdd(std::string_view name, std::string_view value) {
  DnsRecord record{name, value};
  if (name.size() > kMaxName || value.size() > kMaxValue || !locate(record)) return false;
  // The room comes first, so that no record is laid and then forgotten.
  Laid laid{concat({name}), concat({value})};
  // Copies and room are secured before the service is changed, so nothing after `lay` needs
  // memory.
  if (!laid.name || !laid.value || !laid_.reserve(laid_.size() + 1)) return false;
  if (!lay(record, laid.id)) return false;
  laid_.pushReserved(std::move(laid));
  return true;
}

bool DnsService::remove(std::string_view name, std::string_view value) {
  FreshError fresh;
  bool allGone = true;
  // Runs backwards, so that erasing an entry doesn't shift those still to be visited. The same
  // value added twice has two entries, and both are handled.
  for (size_t i = laid_.size(); i-- > 0;) {
    if (name != laid_[i].name.get() || value != laid_[i].value.get()) continue;
    DnsRecord record{name, value};
    if (locate(record) && erase(record, laid_[i].id.view())) {
      laid_.erase(&laid_[i]);
    } else {
      // The entry stays, so a later remove can try again. A value that was never laid has no
      // entries and counts as gone.
      allGone = false;
    }
  }
  if (allGone) zrtClearError();
  return allGone;
}

}  // namespace zrt::acme

using namespace zrt::acme;

bool zrtAcmeDnsProviderValidate(const zacmednsprovider* provider) {
  // The context isn't required, since a provider of the caller's own may do without.
  return (provider && provider->sId && provider->Add && provider->Remove) ||
         kArgument.refuse("acme dns provider requires id, add and remove");
}

size_t zrtAcmeDnsProviderCount(void) { return std::size(kProviderIds); }

cstr zrtAcmeDnsProviderId(size_t index) {
  if (index < std::size(kProviderIds)) return kProviderIds[index];
  return kArgument.fail(ZERR_RANGE, "acme dns provider index out of range");
}
