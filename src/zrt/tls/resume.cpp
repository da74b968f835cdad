/*
 * Makes and manages reference-counted objects that hold a TLS 1.3 ticket, its secret and the names
 * it is bound to. Creation checks the caller's views, then the key data and the names, works out
 * the expiry and copies everything into one block, so the config may go away afterwards. From then
 * on only the reference count changes. Every retain needs its own release, and the last release
 * zeroes the block before freeing it.
 */
#include "zrt/tls/resume.h"

#include <algorithm>

#include "zrt/core/view.h"
#include "zrt/tls/message/extensions.h"
#include "zrt/tls/registry.h"

namespace zrt::tls {
namespace {

constexpr Call kCreate{kErrors, "create-tls-resume"};
constexpr cstr kNullResume = "TLS resume is null";

// These factors make one unit of ztime a microsecond.
constexpr ztime kMillisecond = 1000, kSecond = 1000 * kMillisecond;

bool checkKey(const ztlsresumeconfig& config) {
  if (config.Version != ZTLS_VERSION_13) {
    return kCreate.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_VERSION,
                        "TLS resume currently requires TLS 1.3");
  }
  const ztlscipherinfo* suite = findCipher(config.Cipher);
  if (!suite || suite->Version != ZTLS_VERSION_13) {
    return kCreate.fail(ZERR_VALUE, ZTLS_ERROR_CIPHER, "TLS resume cipher is not a TLS 1.3 suite");
  }
  if (config.Ticket.Size == 0 || config.Ticket.Size > UINT16_MAX) {
    return kCreate.fail(ZERR_RANGE, ZTLS_ERROR_RESUME, "TLS resume ticket length is invalid");
  }
  // The secret is as long as the suite's hash, so a SHA-384 suite needs 48 bytes and 32 are
  // refused.
  if (config.Secret.Size != suite->HashSize) {
    return kCreate.fail(ZERR_RANGE, ZTLS_ERROR_RESUME,
                        "TLS resume PSK length does not match its cipher");
  }
  return (config.Lifetime != 0 && config.Lifetime <= ZTLS13_TICKET_LIFETIME_MAX) ||
         kCreate.fail(ZERR_RANGE, ZTLS_ERROR_RESUME,
                      "TLS resume lifetime is outside the TLS 1.3 range");
}

bool checkBinding(const ztlsresumeconfig& config) {
  if (config.ServerName.Size > kMaxHostNameSize) {
    return kCreate.fail(ZERR_RANGE, ZTLS_ERROR_EXTENSION, "TLS resume server name is too long");
  }
  if (asText(config.ServerName).find('\0') != std::string_view::npos) {
    return kCreate.fail(ZERR_VALUE, ZTLS_ERROR_EXTENSION,
                        "TLS resume server name contains a null byte");
  }
  if (config.Protocol.Size > UINT8_MAX) {
    return kCreate.fail(ZERR_RANGE, ZTLS_ERROR_EXTENSION, "TLS resume ALPN protocol is too long");
  }
  return config.PeerIdentity.Size <= UINT16_MAX ||
         kCreate.fail(ZERR_RANGE, ZTLS_ERROR_RESUME, "TLS resume peer identity is too long");
}

// The sizes must have passed checkKey and checkBinding, which bound each of them and so keep the
// sum small. The views in `info` point into the new block, behind the header, and not at the
// caller's memory.
ztlsresume* copyOf(const ztlsresumeconfig& config, ztime expiresAt) {
  const size_t extra = config.Ticket.Size + config.Secret.Size + config.ServerName.Size +
                       config.Protocol.Size + config.PeerIdentity.Size;
  auto* resume = new (onHeap(extra)) ztlsresume{RefCount(), sizeof(ztlsresume) + extra};
  if (!resume) return kCreate.wrap(ZTLS_ERROR_RESUME, "TLS resume allocation failed");

  auto next = reinterpret_cast<bytes>(resume + 1);
  // Copies one view to `next` and moves `next` behind it, so the five pieces lie end to end. The
  // template lets views of different types keep their own type.
  auto keep = [&]<class View>(View view) {
    View kept{reinterpret_cast<decltype(view.Data)>(next), view.Size};
    next = std::copy_n(view.Data, view.Size, next);
    return kept;
  };
  resume->info = {config.Version,
                  config.Cipher,
                  keep(config.Ticket),
                  keep(config.Secret),
                  keep(config.ServerName),
                  keep(config.Protocol),
                  keep(config.PeerIdentity),
                  config.Lifetime,
                  config.AgeAdd,
                  config.MaxEarlyData,
                  config.IssuedAt,
                  expiresAt};
  return resume;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// Fields not named here become zero, so creation refuses the config until cipher, ticket, secret
// and lifetime are filled in.
void zrtTlsResumeConfigInit(ztlsresumeconfig* config) {
  if (!config)
    return void(Call{kErrors, "init-tls-resume-config"}.refuse("TLS resume config is null"));
  *config = {.Version = ZTLS_VERSION_13, .IssuedAt = zrtNow()};
}

ztlsresume* zrtTlsResumeCreate(const ztlsresumeconfig* config) {
  if (!config) return kCreate.refuse("TLS resume config or output is null");
  if (!isValid(config->Ticket) || !isValid(config->Secret) || !isValid(config->ServerName) ||
      !isValid(config->Protocol) || !isValid(config->PeerIdentity)) {
    return kCreate.refuse("TLS resume contains an invalid borrowed view");
  }
  if (!checkKey(*config) || !checkBinding(*config)) return nullptr;
  ztime expiresAt;
  // The lifetime in seconds is scaled to microseconds: issued at 1000 with 10 seconds to live, it
  // expires at 10001000. A sum that wrapped would put the expiry before the issue, so creation
  // fails instead.
  if (__builtin_add_overflow(config->IssuedAt, config->Lifetime * kSecond, &expiresAt)) {
    return kCreate.fail(ZERR_RANGE, ZTLS_ERROR_RESUME, "TLS resume expiration time overflows");
  }
  return copyOf(*config, expiresAt);
}

ztlsresume* zrtTlsResumeRetain(const ztlsresume* resume) {
  constexpr Call kRetain{kErrors, "retain-tls-resume"};
  if (!resume) return kRetain.refuse(kNullResume);
  if (!resume->references.tryRetain()) {
    return kRetain.fail(ZERR_STATE, ZTLS_ERROR_STATE, "TLS resume reference is invalid");
  }
  // The count is mutable, so a const object can be retained. The caller gets the same pointer back
  // and owes one more release.
  return const_cast<ztlsresume*>(resume);
}

void zrtTlsResumeRelease(ztlsresume* resume) {
  if (!resume || resume->references.releaseChecked() != 0) return;
  zrtSecureZero(resume, resume->blockSize);
  zrtFree(resume);
}

// Copies the struct but not the bytes behind its views, which last only as long as the caller
// holds a reference.
bool zrtTlsResumeInfo(const ztlsresume* resume, ztlsresumeinfo* info) {
  if (!resume || !info)
    return Call{kErrors, "get-tls-resume-info"}.refuse("TLS resume or info output is null");
  *info = resume->info;
  return true;
}

bool zrtTlsResumeValidAt(const ztlsresume* resume, ztime now) {
  if (!resume) return Call{kErrors, "validate-tls-resume"}.refuse(kNullResume);
  // The moment of issue counts as valid, that of expiry doesn't.
  return resume->info.IssuedAt <= now && now < resume->info.ExpiresAt;
}

// The age is in whole milliseconds plus AgeAdd, modulo 2^32 as TLS 1.3 defines it: 1500
// microseconds with an AgeAdd of UINT32_MAX give 1 + (2^32 - 1), which wraps to 0.
bool zrtTlsResumeTicketAge(const ztlsresume* resume, ztime now, uint32* age) {
  if (!resume || !age)
    return Call{kErrors, "get-tls-resume-ticket-age"}.refuse(
        "TLS resume or ticket age output is null");
  // Rules out a time before the issue, so the difference below can't be negative. `age` stays
  // unwritten on failure.
  if (!zrtTlsResumeValidAt(resume, now)) return false;
  *age = uint32((now - resume->info.IssuedAt) / kMillisecond) + resume->info.AgeAdd;
  return true;
}
