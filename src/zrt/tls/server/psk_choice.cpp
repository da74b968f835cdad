// Whether to resume. A ticket that doesn't fit is passed over in silence; only a wrong binder for
// one that does ends the handshake.
#include "zrt/tls/policy.h"
#include "zrt/tls/server/choice.h"

namespace zrt::tls {
namespace {

constexpr Call kSelectResume{kErrors, "select-server-resume"};

}  // namespace

// False means that the handshake has failed. True without a choice_.psk means a full handshake.
// The suite and protocol must have been chosen before, since isUsable() compares tickets with
// them.
bool Chooser::choosePsk() {
  if (!offer_.psks) return true;
  ztlspskcursor psks;
  if (!zrtTlsClientPsks(*offer_.psks, &psks)) return false;
  if (!offer_.pskModes) {
    return kSelectResume.failPeer(ZTLS_ERROR_EXTENSION,
                                  "TLS ClientHello with PSK is missing psk_key_exchange_modes");
  }
  zbytesview modes;
  if (!zrtTlsPskModes(*offer_.pskModes, &modes)) return false;
  // Resumes only together with a fresh key exchange; a client that offers nothing but plain PSK
  // gets a full handshake.
  if (!settings_.resume || !contains(asSpan(modes), ZTLS_PSK_DHE_KE)) return true;

  ztlspsk psk;
  // The index counts the passed-over tickets too, since the reply names a position in the client's
  // list: if only the third fits, pskIndex is 2.
  for (uint16 index = 0; zrtTlsPsksRead(&psks, &psk) == ZTLS_ITEM_VALUE; index++) {
    ResumePtr resume;
    if (!lookUp(psk, &resume)) return false;
    if (!resume || !isUsable(*resume, psk)) continue;
    const ByteSpan secret = asSpan(resume->info.Secret);
    if (!verifyBinder(secret, psk, psks.Binders.Size)) return false;
    choice_.psk = Digest(secret);
    choice_.pskIndex = index;
    break;
  }
  return true;
}

// A ticket nobody knows is a success that leaves `resume` null; false is kept for a failure to
// retain.
bool Chooser::lookUp(const ztlspsk& psk, ResumePtr* resume) const {
  const ztlsserverresumerequest request{offer_.hostName, offer_.protocols.value_or(zbytesview{}),
                                        psk.Identity, psk.ObfuscatedAge};
  const ztlsresume* borrowed = settings_.resume(settings_.resumeContext, &request);
  if (!borrowed) return true;
  resume->reset(zrtTlsResumeRetain(borrowed));
  return *resume || kSelectResume.wrap(ZTLS_ERROR_HANDSHAKE,
                                       "TLS server could not retain resume lookup result");
}

bool Chooser::isUsable(const ztlsresume& resume, const ztlspsk& psk) const {
  const ztlsresumeinfo& info = resume.info;
  uint32 obfuscatedAge;
  if (!zrtTlsResumeTicketAge(&resume, now_, &obfuscatedAge)) return false;
  // Unsigned subtraction undoes the addition even where it wrapped: with AgeAdd 0xFFFFFFF0 an age
  // of 32 travels as 0x10, and 0x10 - 0xFFFFFFF0 is 32 again.
  const uint32 ownAge = obfuscatedAge - info.AgeAdd, clientsAge = psk.ObfuscatedAge - info.AgeAdd;
  // The hash must match, not the suite. The ages are subtracted smaller from larger, as a negative
  // difference would wrap to a huge one.
  return zrtTlsCipherInfo(info.Cipher)->Hash == choice_.suite->Hash &&
         sameBytes(info.Ticket, psk.Identity) &&
         asText(info.ServerName) == asText(offer_.hostName) &&
         sameBytes(info.Protocol, bytesView(choice_.protocol)) &&
         std::max(ownAge, clientsAge) - std::min(ownAge, clientsAge) <=
             settings_.resumeAgeTolerance &&
         psk.Binder.Size == choice_.suite->HashSize;
}

bool Chooser::verifyBinder(ByteSpan secret, const ztlspsk& psk, size_t bindersSize) const {
  // The parser has seen to it that the binders, behind their length, end the message.
  const ByteSpan bound = offer_.encoded.first(offer_.encoded.size() - bindersSize - sizeof(uint16));
  // After a retry the binder also covers the first ClientHello and the HelloRetryRequest.
  const Transcript before = retry_ ? retry_->transcript : Transcript(hashOf(*choice_.suite));
  return resumptionBinder(secret, before, bound).equals(asSpan(psk.Binder)) ||
         kSelectResume.failPeer(ZTLS_ERROR_VERIFY, "TLS client PSK binder verification failed");
}

}  // namespace zrt::tls
