/*
 * Builds reference-counted contexts from a caller's policy and limits, and lends out pointers to
 * what they hold. Creation works on local copies, validates both and only then allocates, so a
 * refused config leaves nothing to free. The lists of the policy are then copied into the
 * context's own arrays, after which the caller may change or drop its originals. Retain and
 * release move the count, and the release that brings it to zero destroys the context.
 */
#include "zrt/tls/context.h"

#include "zrt/tls/error.h"

namespace zrt::tls {
namespace {

constexpr size_t kLargestPlaintext = 1 << 14;
// Comes to 18437 bytes: the 5-byte header, 16384 bytes of content and 2048 bytes that protection
// may add.
constexpr size_t kLargestRecord = 5 + kLargestPlaintext + 2048;  // RFC 5246, 6.2.3
constexpr size_t kSmallestMessage = 4;
constexpr size_t kLargestMessage = kSmallestMessage + 0xFFFFFF;

constexpr ztlslimits kDefaultLimits = {
    ZTLS_FEED_LIMIT_DEFAULT,          ZTLS_SEND_LIMIT_DEFAULT,
    ZTLS_PLAIN_LIMIT_DEFAULT,         ZTLS_HANDSHAKE_LIMIT_DEFAULT,
    ZTLS_DRIVE_RECORD_BUDGET_DEFAULT, ZTLS_DRIVE_HANDSHAKE_BUDGET_DEFAULT};

constexpr cstr kNullContext = "TLS context is null";

// Null for an empty list.
template <class T>
const T* copyList(std::span<const T> list, T* storage) {
  std::ranges::copy(list, storage);
  return list.empty() ? nullptr : storage;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

void zrtTlsLimitsInit(ztlslimits* limits) {
  if (!limits) return void(Call{kErrors, "init-tls-limits"}.refuse("TLS limits are null"));
  *limits = kDefaultLimits;
}

bool zrtTlsLimitsValid(const ztlslimits* limits) {
  constexpr Call kValidate{kErrors, "validate-tls-limits"};
  auto failRange = [&](cstr message) {
    return kValidate.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, message);
  };
  if (!limits) return kValidate.refuse("TLS limits are null");
  // The smaller of the two queue limits decides, so 18436 for either one fails however large the
  // other is.
  if (std::min(limits->FeedLimit, limits->SendLimit) < kLargestRecord ||
      limits->PlainLimit < kLargestPlaintext) {
    return failRange("TLS queue limit cannot hold one maximum record");
  }
  if (limits->HandshakeLimit < kSmallestMessage || limits->HandshakeLimit > kLargestMessage) {
    return failRange("TLS handshake limit is outside the wire range");
  }
  if (!limits->RecordBudget || !limits->HandshakeBudget) {
    return failRange("TLS drive budget cannot be zero");
  }
  return true;
}

void zrtTlsContextConfigInit(ztlscontextconfig* config) {
  constexpr Call kInit{kErrors, "init-tls-context-config"};
  if (!config) return void(kInit.refuse("TLS context config is null"));
  *config = {nullptr, kDefaultLimits};
}

ztlscontext* zrtTlsContextCreate(const ztlscontextconfig* config) {
  ztlslimits limits = config ? config->Limits : kDefaultLimits;
  ztlspolicy policy;
  zrtTlsPolicyInit(&policy);
  // This copy is shallow: its lists point at the caller's arrays until they are replaced below.
  if (config && config->Policy) policy = *config->Policy;
  if (!zrtTlsLimitsValid(&limits) || !zrtTlsPolicyValid(&policy)) return nullptr;

  auto* context = new (onHeap()) ztlscontext;
  if (!context) {
    return Call{kErrors, "create-tls-context"}.wrapAs(ZERR_MEMORY, ZTLS_ERROR_INTERNAL,
                                                      "TLS context allocation failed");
  }
  // Each call reads a list through the caller's pointer before that pointer is overwritten; the
  // counts stay as they are. The arrays live inside the context, so the new pointers hold for as
  // long as it does.
  policy.Versions = copyList(versionsOf(policy), context->versions);
  policy.Ciphers = copyList(ciphersOf(policy), context->ciphers);
  policy.Signatures = copyList(signaturesOf(policy), context->signatures);
  policy.Groups = copyList(groupsOf(policy), context->groups);
  context->policy = policy;
  context->limits = limits;
  return context;
}

ztlscontext* zrtTlsContextRetain(const ztlscontext* context) {
  constexpr Call kRetain{kErrors, "retain-tls-context"};
  if (!context) return kRetain.refuse(kNullContext);
  if (!context->references.tryRetain()) {
    return kRetain.fail(ZERR_STATE, ZTLS_ERROR_STATE, "TLS context reference is invalid");
  }
  // The count is mutable, so a const context can be retained, while the matching release needs a
  // non-const pointer.
  return const_cast<ztlscontext*>(context);
}

void zrtTlsContextRelease(ztlscontext* context) {
  if (context && context->references.releaseChecked() == 0) destroy(context);
}

const ztlspolicy* zrtTlsContextPolicy(const ztlscontext* context) {
  if (!context) return Call{kErrors, "get-tls-context-policy"}.refuse(kNullContext);
  return &context->policy;
}

const ztlslimits* zrtTlsContextLimits(const ztlscontext* context) {
  if (!context) return Call{kErrors, "get-tls-context-limits"}.refuse(kNullContext);
  return &context->limits;
}
