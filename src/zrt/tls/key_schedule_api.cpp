// The exported steps of the key schedule: the checks, and then key_schedule.h.
#include "zrt/core/region.h"
#include "zrt/tls/error.h"
#include "zrt/tls/flight.h"
#include "zrt/tls/key_schedule.h"
#include "zrt/tls/registry.h"

namespace zrt::tls {
namespace {

constexpr cstr kNoBackend = "TLS hash schedule backend is not enabled";

// 0 for a hash that TLS doesn't use.
size_t sizeOf(zcryptohash hash) {
  return hash == ZCRYPTO_HASH_SHA256 || hash == ZCRYPTO_HASH_SHA384 ? zrtCryptoHashSize(hash) : 0;
}

// This has to run before a hash reaches the functions of the schedule, which would take an unknown
// one for SHA-384.
bool checkHash(const Call& call, zcryptohash hash) {
  return sizeOf(hash) || call.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_KEY_DERIVATION, kNoBackend);
}

// The test for a nonzero size matters: `sizeOf` gives 0 for an unknown hash, and an empty region
// would otherwise match it. An unknown hash thus fails for any region, which some callers use in
// place of `checkHash`.
bool areDigests(zcryptohash hash, std::initializer_list<Region> regions) {
  return std::all_of(regions.begin(), regions.end(), [&](Region region) {
    return region.data && region.size && region.size == sizeOf(hash);
  });
}

// Inputs may overlap each other, but the output may not touch any of them.
bool areValidAndApart(Region output, std::initializer_list<Region> inputs) {
  return output.valid() && !output.overlapsAny(inputs) &&
         std::all_of(inputs.begin(), inputs.end(), [](Region input) { return input.valid(); });
}

// The structure belongs to the caller, so its hash is checked again on each use and not just when
// it is initialized.
bool checkReady(const Call& call, const ztlstranscript* transcript) {
  if (transcript && transcript->Ready) return checkHash(call, transcript->Hash);
  return call.fail(ZERR_STATE, ZTLS_ERROR_TRANSCRIPT, "TLS transcript is not initialized");
}

// The digest's own size decides how much is written, so the output must have been checked against
// it. The constant result lets callers end with this call.
bool give(const Digest& digest, void* output) {
  std::memcpy(output, digest.data(), digest.size());
  return true;
}

bool give(const Stage& stage, void* secret, void* client, void* server) {
  return give(stage.secret, secret) && give(stage.client, client) && give(stage.server, server);
}

// The TLS 1.3 suite, if the secret is one of its own.
const ztlscipherinfo* suiteFor(ztlscipher cipher, zbytesview secret) {
  const ztlscipherinfo* suite = findCipher(cipher);
  // A secret has the size of the suite's hash, so 32 bytes do not fit a SHA-384 suite. A suite of
  // TLS 1.2 is refused as well.
  bool fits = suite && suite->Version == ZTLS_VERSION_13 && areDigests(hashOf(*suite), {secret});
  return fits ? suite : nullptr;
}

// Builds the KeyUpdate message, a header and one byte, together with the key that follows it. The
// message itself must still go out under the old key, as the peer changes over after reading it.
bool stepWriteKey(ztlscipher cipher, zbytesview secret, ztlskeyupdate request,
                  ztls13keyupdatestep& step, cstr operation) {
  writeMessageHeader(step.Message, ZTLS_HANDSHAKE_KEY_UPDATE, 1);
  step.Message[kMessageHeaderSize] = request;
  step.MessageSize = sizeof step.Message;
  return zrtTls13NextTrafficKey(cipher, secret, step.WriteSecret, secret.Size, &step.WriteKey,
                                operation);
}

// The secrets may lie in the caller's step, so it is written last: whole, or all zeros.
bool makeStep(ztls13keyupdatestep* output, auto fill) {
  Secret<ztls13keyupdatestep> step{};
  bool filled = fill(step);
  // The filling may stop halfway, for example with a new read key but no write key. The caller
  // must not get such a half, so all of it goes.
  if (!filled) crypto::wipe(step);
  *output = step;
  return filled;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsTranscriptInit(ztlstranscript* transcript, zcryptohash hash) {
  constexpr Call kInit{kErrors, "transcript-init"};
  if (!transcript) return kInit.refuse("TLS transcript destination is null");
  // The hash is checked before the assignment, so a refused call leaves the caller's transcript as
  // it was.
  if (!checkHash(kInit, hash)) return false;
  *transcript = Transcript(hash);
  return true;
}

bool zrtTlsTranscriptUpdate(ztlstranscript* transcript, zbytesview message) {
  constexpr Call kUpdate{kErrors, "transcript-update"};
  if (!checkReady(kUpdate, transcript)) return false;
  if (!isValid(message)) return kUpdate.refuse("TLS transcript message is invalid");
  // The message is added to a copy, so a failure leaves the caller's transcript without a
  // half-hashed message.
  Transcript longer(*transcript);
  // `add` returns nothing, so trouble shows just as an error raised in the meantime. The watch
  // must begin before the call, or an older error of the caller could be mistaken for one.
  FreshError damage;
  longer.add(asSpan(message));
  if (damage.raised()) {
    return kUpdate.wrapAs(ZERR_PROTOCOL, ZTLS_ERROR_TRANSCRIPT,
                          "TLS transcript hash update failed");
  }
  *transcript = longer;
  return true;
}

bool zrtTlsTranscriptDigest(const ztlstranscript* transcript, void* output, size_t size) {
  constexpr Call kDigest{kErrors, "transcript-digest"};
  if (!checkReady(kDigest, transcript)) return false;
  // The size must be exact, not merely large enough. The output may not lie in the transcript
  // either, which a digest is meant to leave unchanged.
  if (!areDigests(transcript->Hash, {{output, size}}) ||
      Region::of(transcript).overlaps({output, size})) {
    return kDigest.refuse("TLS transcript digest buffer is invalid");
  }
  FreshError damage;
  Digest digest = Transcript(*transcript).digest();
  if (!damage.raised()) return give(digest, output);
  return kDigest.wrapAs(ZERR_PROTOCOL, ZTLS_ERROR_TRANSCRIPT, "TLS transcript digest failed");
}

// Must be called once, after the first ClientHello and before the HelloRetryRequest is added. A
// second call would hash the folded message again and the peers would no longer agree.
bool zrtTlsTranscriptRetry(ztlstranscript* transcript) {
  if (!checkReady({kErrors, "transcript-retry"}, transcript)) return false;
  Transcript folded(*transcript);
  FreshError damage;
  folded.foldForRetry();
  if (damage.raised()) return false;
  *transcript = folded;
  return true;
}

bool zrtTlsTranscriptEmptyHash(zcryptohash hash, void* output, size_t size) {
  ztlstranscript empty;
  // The transcript holds nothing usable until the first call succeeds, so the order counts and a
  // failure there skips the digest.
  return zrtTlsTranscriptInit(&empty, hash) && zrtTlsTranscriptDigest(&empty, output, size);
}

bool zrtTls13Extract(zcryptohash hash, zbytesview salt, zbytesview material, void* output,
                     size_t size) {
  constexpr Call kExtract{kErrors, "tls13-extract"};
  if (!checkHash(kExtract, hash)) return false;
  // The output must have exactly the hash's size. Salt and material are held to no size.
  if (!areDigests(hash, {{output, size}}) || !areValidAndApart({output, size}, {salt, material})) {
    return kExtract.refuse("TLS 1.3 extract arguments are invalid");
  }
  return give(hmac(hash, asSpan(salt), asSpan(material)), output);
}

bool zrtTls13ExpandLabel(zcryptohash hash, zbytesview secret, zbytesview label, zbytesview context,
                         void* output, size_t size) {
  constexpr Call kExpand{kErrors, "tls13-expand-label"};
  // The label shares its length byte with the prefix of 6 bytes, which leaves 249.
  constexpr size_t kMaxLabelSize = UINT8_MAX - std::string_view("tls13 ").size();
  if (!checkHash(kExpand, hash)) return false;
  // The context has a single length byte too. HKDF yields at most 255 blocks, so the output may
  // have up to 8160 bytes with SHA-256 and 12240 with SHA-384.
  if (!areDigests(hash, {secret}) || label.Size == 0 || label.Size > kMaxLabelSize ||
      context.Size > UINT8_MAX || size > UINT8_MAX * sizeOf(hash) ||
      !areValidAndApart({output, size}, {secret, label, context})) {
    return kExpand.refuse("TLS 1.3 HkdfLabel arguments are invalid");
  }
  expandLabel(hash, asSpan(secret), asText(label), asSpan(context),
              {static_cast<bytes>(output), size});
  return true;
}

bool zrtTls13DeriveSecret(zcryptohash hash, zbytesview secret, zbytesview label,
                          zbytesview transcriptHash, void* output, size_t size) {
  constexpr Call kDerive{kErrors, "tls13-derive-secret"};
  if (!checkHash(kDerive, hash)) return false;
  // Just the two sizes that label expansion leaves open are fixed here. It checks the pointers,
  // the label and the overlap, and reports them under its own operation name.
  if (transcriptHash.Size != sizeOf(hash) || size != sizeOf(hash)) {
    return kDerive.refuse("TLS 1.3 secret size is invalid");
  }
  return zrtTls13ExpandLabel(hash, secret, label, transcriptHash, output, size);
}

// The key is the finished key itself, already expanded. `finished13` would start from the traffic
// secret and expand it first, so passing a traffic secret here gives another value.
bool zrtTls13FinishedCompute(zcryptohash hash, zbytesview key, zbytesview transcriptHash,
                             void* output, size_t size) {
  constexpr Call kFinished{kErrors, "tls13-finished"};
  if (!checkHash(kFinished, hash)) return false;
  if (!areDigests(hash, {key, transcriptHash, {output, size}}) ||
      !areValidAndApart({output, size}, {key, transcriptHash})) {
    return kFinished.refuse("TLS 1.3 Finished arguments are invalid");
  }
  return give(hmac(hash, asSpan(key), asSpan(transcriptHash)), output);
}

bool zrtTls13HandshakeSecrets(zcryptohash hash, zbytesview psk, zbytesview shared,
                              zbytesview transcriptHash, void* secret, void* client, void* server,
                              size_t size) {
  constexpr Call kSchedule{kErrors, "tls13-handshake-schedule"};
  if (!checkHash(kSchedule, hash)) return false;
  // The PSK may be empty but the shared secret may not, so a handshake that rests on the PSK alone
  // is refused.
  if (!isValid(psk) || !isValid(shared) || shared.Size == 0 ||
      !areDigests(hash, {transcriptHash, {secret, size}, {client, size}, {server, size}})) {
    return kSchedule.refuse("TLS 1.3 handshake schedule input is invalid");
  }
  // An empty PSK stands for a full handshake; any other must be as long as the hash.
  if (psk.Size && psk.Size != size)
    return kSchedule.refuse("TLS 1.3 PSK size does not match its hash");
  // All three secrets are computed before the first is written, so an output may take the place of
  // an input.
  return give(handshakeStage(hash, asSpan(psk), asSpan(shared), asSpan(transcriptHash)), secret,
              client, server);
}

bool zrtTls13ApplicationSecrets(zcryptohash hash, zbytesview handshakeSecret,
                                zbytesview transcriptHash, void* master, void* client, void* server,
                                size_t size) {
  // An unknown hash needs no check of its own, as no region counts as a digest of it; it is
  // refused as a bad input. The master secret may be written over the handshake secret, since the
  // stage is complete by then.
  if (!areDigests(
          hash,
          {handshakeSecret, transcriptHash, {master, size}, {client, size}, {server, size}})) {
    return Call{kErrors, "tls13-application-schedule"}.refuse(
        "TLS 1.3 application schedule input is invalid");
  }
  return give(applicationStage(hash, asSpan(handshakeSecret), asSpan(transcriptHash)), master,
              client, server);
}

bool zrtTls13ResumptionBinder(zcryptohash hash, zbytesview psk, const ztlstranscript* prefix,
                              zbytesview hello, void* output, size_t size) {
  constexpr Call kBind{kErrors, "tls13-resumption-binder"};
  // Here the PSK is required and must have the hash's size, since a binder proves possession of
  // it.
  if (!areDigests(hash, {psk, {output, size}}) || !isValid(hello)) {
    return kBind.refuse("TLS 1.3 resumption binder input is invalid");
  }
  // The derivation takes its hash from the transcript, so one with another hash would not fit the
  // PSK and the output checked above. After a retry the prefix must already be folded.
  if (prefix && (!prefix->Ready || prefix->Hash != hash)) {
    return kBind.refuse("TLS 1.3 binder transcript prefix is invalid");
  }
  FreshError damage;
  // Without a prefix the hello is the first message, and an empty transcript takes its place.
  Digest binder =
      resumptionBinder(asSpan(psk), prefix ? Transcript(*prefix) : Transcript(hash), asSpan(hello));
  return !damage.raised() && give(binder, output);
}

bool zrtTls13ResumptionBinderFirst(zcryptohash hash, zbytesview psk, zbytesview hello, void* output,
                                   size_t size) {
  return zrtTls13ResumptionBinder(hash, psk, nullptr, hello, output, size);
}

bool zrtTls13TrafficKeyInit(ztlscipher cipher, zbytesview secret, ztlsrecordkey* key) {
  const ztlscipherinfo* suite = suiteFor(cipher, secret);
  // The suite is looked up before the pointer is tested, and both kinds of failure share one
  // error. The key is left untouched then.
  if (!suite || !key) {
    return Call{kErrors, "derive-tls13-record-key"}.fail(
        ZERR_ARGUMENT, ZTLS_ERROR_KEY_DERIVATION, "TLS 1.3 traffic secret or cipher is invalid");
  }
  *key = TrafficKey(*suite, asSpan(secret));
  return true;
}

// Steps from one traffic secret to the next and derives the record key that belongs to it.
// `operation` names the step that asked, so errors are reported under that name.
bool zrtTls13NextTrafficKey(ztlscipher cipher, zbytesview secret, void* nextSecret, size_t size,
                            ztlsrecordkey* key, cstr operation) {
  const ztlscipherinfo* suite = suiteFor(cipher, secret);
  if (!suite || !nextSecret || size != secret.Size || !key || !operation) {
    return Call{kErrors, operation}.refuse("TLS KeyUpdate traffic state is inconsistent");
  }
  // The current key is rebuilt from its secret just to step on from it. The new secret is written
  // last and may replace the old one in the same buffer.
  TrafficKey next = TrafficKey(*suite, asSpan(secret)).next();
  *key = next;
  return give(next.secret, nextSecret);
}

bool zrtTls13KeyUpdateSend(ztlscipher cipher, zbytesview writeSecret, ztlskeyupdate request,
                           ztls13keyupdatestep* output, cstr operation) {
  const Call send{kErrors, operation};
  if (!output || !operation) return send.refuse("TLS KeyUpdate send arguments are invalid");
  return makeStep(output, [&](ztls13keyupdatestep& step) {
    // The request is checked after the key was derived and the message written. That is harmless,
    // because a false result makes `makeStep` hand out zeros.
    return stepWriteKey(cipher, writeSecret, request, step, operation) &&
           (uint32(request) <= ZTLS_KEY_UPDATE_REQUESTED ||
            send.fail(ZERR_VALUE, ZTLS_ERROR_HANDSHAKE, "TLS KeyUpdate request value is invalid"));
  });
}

bool zrtTls13KeyUpdateReceive(ztlscipher cipher, zbytesview readSecret, zbytesview writeSecret,
                              ztlskeyupdate request, ztls13keyupdatestep* output, cstr operation) {
  if (!output || !operation || uint32(request) > ZTLS_KEY_UPDATE_REQUESTED) {
    // The output is cleared on this early way out too, so a failed receive leaves no keys in it.
    // Secrets that the caller keeps in that same step are lost with them.
    if (output) crypto::wipe(*output);
    return Call{kErrors, operation}.refuse("TLS KeyUpdate receive arguments are invalid");
  }
  return makeStep(output, [&](ztls13keyupdatestep& step) {
    // The peer has changed its key, so the read side moves on in either case.
    return zrtTls13NextTrafficKey(cipher, readSecret, step.ReadSecret, readSecret.Size,
                                  &step.ReadKey, operation) &&
           (request == ZTLS_KEY_UPDATE_NOT_REQUESTED ||
            stepWriteKey(cipher, writeSecret, ZTLS_KEY_UPDATE_NOT_REQUESTED, step, operation));
  });
}

bool zrtTls12Prf(zcryptohash hash, zbytesview secret, zbytesview label, zbytesview seed,
                 void* output, size_t size) {
  constexpr Call kPrf{kErrors, "tls12-prf"};
  if (!checkHash(kPrf, hash)) return false;
  // The secret and the seed may be of any size, but the label may not be empty and the output ends
  // at 65535 bytes.
  if (label.Size == 0 || size > UINT16_MAX ||
      !areValidAndApart({output, size}, {secret, label, seed})) {
    return kPrf.refuse("TLS 1.2 PRF arguments are invalid");
  }
  prf(hash, asSpan(secret), asText(label), asSpan(seed), {static_cast<bytes>(output), size});
  return true;
}

bool zrtTls12KeyBlock(ztlscipher cipher, zbytesview premaster, zbytesview sessionHash,
                      zbytesview clientRandom, zbytesview serverRandom,
                      ztls12keymaterial* material) {
  constexpr Call kDerive{kErrors, "tls12-key-material"};
  // Views are held to a pointer and an exact size, so a random of 31 bytes is refused and not
  // padded.
  auto has = [](zbytesview view, size_t size) { return view.Data && view.Size == size; };
  const ztlscipherinfo* suite = findCipher(cipher);
  if (!suite || suite->Version != ZTLS_VERSION_12 || !material || !premaster.Data ||
      !premaster.Size ||
      !(has(sessionHash, ZRT_SHA256_SIZE) || has(sessionHash, ZRT_SHA384_SIZE)) ||
      !has(clientRandom, ZTLS_RANDOM_SIZE) || !has(serverRandom, ZTLS_RANDOM_SIZE)) {
    return kDerive.refuse("TLS 1.2 key material arguments are invalid");
  }
  // A hash of a size that TLS uses but the suite does not is reported as unsupported and not as a
  // bad argument. With a SHA-256 suite that is the case for 48 bytes, while 20 bytes are already
  // refused above.
  if (sessionHash.Size != suite->HashSize)
    return kDerive.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_KEY_DERIVATION, kNoBackend);
  // The result is written in one piece at the end, so the premaster secret may lie in `material`.
  deriveKeys12(*suite, asSpan(premaster), asSpan(sessionHash), asSpan(clientRandom),
               asSpan(serverRandom), material);
  return true;
}

bool zrtTls12FinishedCompute(zcryptohash hash, zbytesview master, bool server,
                             zbytesview transcriptHash, void* output, size_t size) {
  constexpr Call kFinished{kErrors, "tls12-finished"};
  if (!checkHash(kFinished, hash)) return false;
  // The master secret has one fixed size whatever the hash. The output is 12 bytes for either
  // hash, while the transcript hash must have the full 32 or 48.
  if (!master.Data || master.Size != sizeof(ztls12keymaterial::MasterSecret) ||
      !areDigests(hash, {transcriptHash}) || !output || size != kFinished12Size) {
    return kFinished.refuse("TLS 1.2 Finished arguments are invalid");
  }
  return give(
      finished12(hash, asSpan(master), server ? ZTLS_SERVER : ZTLS_CLIENT, asSpan(transcriptHash)),
      output);
}
