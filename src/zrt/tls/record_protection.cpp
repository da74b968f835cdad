// Sealing and opening records.
//
//             payload                                   authenticated with it
//   TLS 1.3   sealed(content, type, zeros), tag         the header, which claims application data
//   TLS 1.2   [explicit nonce,] sealed(content), tag    sequence number, header with content's size
#include "zrt/core/bytes.h"
#include "zrt/crypto/secret.h"
#include "zrt/tls/record.h"
#include "zrt/tls/registry.h"

namespace zrt::tls {
namespace {

constexpr Call kSeal{kErrors, "seal-record"}, kOpen{kErrors, "open-record"};
constexpr cstr kInvalidCall = "TLS protected record input or output is invalid";

constexpr size_t kNonceSize = sizeof(ztlsrecordkey::Iv);
constexpr size_t kSaltSize = 4;  // What comes before the eight bytes that count.

// The three types lie side by side in TLS numbering, 21 to 23, so a range covers them, and
// change_cipher_spec, 20, falls outside. The argument is a plain number so that a byte from the
// peer can be tested before it is cast to ztlsrecordtype.
bool isProtectedType(uint32 type) {
  return type >= ZTLS_RECORD_ALERT && type <= ZTLS_RECORD_APPLICATION_DATA;
}

// XORs the counter, big-endian, into the last eight bytes and passes the first four through, so a
// counter of 1 flips only the lowest bit of the last byte. memmove allows `nonce` and `iv` to be
// the same buffer, which a caller of zrtTlsRecordNonce may pass.
void makeNonce(bytes nonce, cbytes iv, uint64 counter) {
  std::memmove(nonce, iv, kNonceSize);
  storeBig(nonce + kSaltSize, loadBig<uint64>(nonce + kSaltSize) ^ counter);
}

// The cipher, with the nonce and the additional data of one record.
class Aead {
 public:
  // An IV that is only a salt ends in zeros, so an explicit nonce as the counter takes their place.
  Aead(const ztlsrecordkey& key, uint64 counter, ztlsrecordtype outerType, size_t textSize)
      : key_(key), textSize_(textSize) {
    makeNonce(nonce_.data(), key.Iv, counter);
    ByteWriter writer(additional_);
    // The sequence number comes from the key even when the nonce came with the record, so a
    // replayed or reordered TLS 1.2 record fails authentication.
    if (key.Version == ZTLS_VERSION_12) writer.u64(key.Sequence);
    // For a text of 17 bytes and a tag of 16, the length here is 17 in TLS 1.2 but 33 in TLS 1.3,
    // where it equals the length on the wire.
    writeRecordHeader(writer.reserve(kRecordHeaderSize), outerType,
                      key.Version == ZTLS_VERSION_12 ? textSize : textSize + key.TagSize);
    additionalSize_ = writer.size();
  }

  [[nodiscard]] bool seal(bytes text) const {
    bytes tag = text + textSize_;
    if (key_.Aead == ZTLS_AEAD_AES_GCM) {
      return zrtAesGcmEncrypt(&key_.AesGcm, nonce_.data(), kNonceSize, additional_, additionalSize_,
                              text, textSize_, text, tag);
    }
    return zrtChaCha20Poly1305Encrypt(key_.ChaChaKey, nonce_.data(), additional_, additionalSize_,
                                      text, textSize_, text, tag);
  }

  [[nodiscard]] bool open(cbytes text, bytes output) const {
    cbytes tag = text + textSize_;
    if (key_.Aead == ZTLS_AEAD_AES_GCM) {
      return zrtAesGcmDecrypt(&key_.AesGcm, nonce_.data(), kNonceSize, additional_, additionalSize_,
                              text, textSize_, tag, output);
    }
    return zrtChaCha20Poly1305Decrypt(key_.ChaChaKey, nonce_.data(), additional_, additionalSize_,
                                      text, textSize_, tag, output);
  }

 private:
  const ztlsrecordkey& key_;
  size_t textSize_;
  crypto::SecretBytes<kNonceSize> nonce_;
  uint8 additional_[sizeof(uint64) + kRecordHeaderSize];
  size_t additionalSize_;
};

bool checkReady(const Call& call, const ztlsrecordkey& key) {
  if (!key.Ready) {
    return call.fail(ZERR_STATE, ZTLS_ERROR_STATE, "TLS record key is not initialized");
  }
  return key.Aead == ZTLS_AEAD_AES_GCM || key.Aead == ZTLS_AEAD_CHACHA20_POLY1305 ||
         call.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_CIPHER, "TLS record cipher backend is not enabled");
}

// `Sequence` counts the records already done, so a limit of N lets 0 to N - 1 through. For
// ChaCha20-Poly1305 the limit is UINT64_MAX, which stops the counter before it could wrap to 0 and
// repeat a nonce.
bool checkNotWornOut(const Call& call, const ztlsrecordkey& key) {
  return key.Sequence < recordLimit(key) ||
         call.fail(ZERR_RANGE, ZTLS_ERROR_LIMIT, "TLS record key usage limit is exhausted");
}

// The type of a TLS 1.3 record is its last byte that isn't padding.
bool unwrapInner(ByteSpan inner, Content* content) {
  while (!inner.empty() && inner.back() == 0) inner = inner.first(inner.size() - 1);
  // Padding alone strips down to nothing, so emptiness is tested before `back()`. With "ab", 21,
  // 0, 0 the zeros go, 21 is the type and "ab" the content. Zeros at the end of the content itself
  // stay, because the type byte stands behind them.
  if (inner.empty() || !isProtectedType(inner.back())) {
    return kOpen.failPeer(ZTLS_ERROR_RECORD_TYPE,
                          "TLS 1.3 inner plaintext has no valid content type");
  }
  *content = {ztlsrecordtype(inner.back()), inner.first(inner.size() - 1)};
  return true;
}

}  // namespace

void initKey(ztlsrecordkey& key, const ztlscipherinfo& suite, cbytes secret, cbytes iv) {
  // Zeroing first starts `Sequence` at 0 and clears the tail of `Iv`, which a 4-byte TLS 1.2 GCM
  // salt doesn't fill. The nonce relies on those zeros.
  crypto::wipe(key);
  key.Version = suite.Version;
  key.Cipher = suite.Cipher;
  key.Aead = suite.Aead;
  key.IvSize = suite.IvSize;
  key.ExplicitNonceSize = suite.ExplicitNonceSize;
  key.TagSize = suite.TagSize;
  key.Ready = true;
  std::memcpy(key.Iv, iv, suite.IvSize);
  if (suite.Aead == ZTLS_AEAD_AES_GCM) {
    zrtAesGcmInit(&key.AesGcm, secret, suite.KeySize, suite.TagSize);
  } else {
    std::memcpy(key.ChaChaKey, secret, sizeof key.ChaChaKey);
  }
}

// `record` must have room for recordSize(key, contentSize + padding) bytes, with the content
// already in place. `padding` has an effect only in TLS 1.3.
bool sealRecord(ztlsrecordkey& key, ztlsrecordtype type, bytes record, size_t contentSize,
                size_t padding) {
  bytes text = record + contentOffset(key);
  size_t textSize = contentSize;
  if (key.Version == ZTLS_VERSION_13) {
    // The real type goes behind the content, and the outer type becomes application data. Six
    // bytes of content with 10 of padding give a text of 6 + 1 + 10 = 17, a payload of 33 and a
    // record of 38.
    text[textSize++] = std::exchange(type, ZTLS_RECORD_APPLICATION_DATA);
    std::memset(text + textSize, 0, padding);
    textSize += padding;
  }
  writeRecordHeader(record, type, key.ExplicitNonceSize + textSize + key.TagSize);
  // A zeroed key has no version and no sizes, so the header and the bare content already form the
  // whole record.
  if (!key.Ready) return true;

  if (key.ExplicitNonceSize) storeBig(record + kRecordHeaderSize, key.Sequence);
  // The limit is checked before the cipher runs, and the sequence number moves on after each
  // success, so no two records sealed in turn with this key share a nonce.
  if (!checkNotWornOut(kSeal, key) || !Aead(key, key.Sequence, type, textSize).seal(text))
    return false;
  key.Sequence++;
  return true;
}

bool checkSealed(const ztlsrecordkey& key, const ztlsrecord& record) {
  if (!checkNotWornOut(kOpen, key)) return false;
  if (record.LegacyVersion != ZTLS_VERSION_12 || !isProtectedType(record.Type)) {
    return kOpen.failPeer(ZTLS_ERROR_RECORD_TYPE, "TLS protected record header is invalid");
  }
  bool is13 = key.Version == ZTLS_VERSION_13;
  if (is13 && record.Type != ZTLS_RECORD_APPLICATION_DATA) {
    return kOpen.failPeer(ZTLS_ERROR_RECORD_TYPE,
                          "TLS 1.3 protected record has an invalid outer type");
  }
  size_t size = record.Payload.Size;
  // The first comparison keeps the unsigned subtraction here, and the one in openedSize, from
  // wrapping. In TLS 1.3 with a 16-byte tag the overhead is 17, so the smallest payload is 17
  // bytes: a type without content. Padding counts towards kMaxContent.
  return (size >= overhead(key) && size - overhead(key) <= kMaxContent) ||
         kOpen.failPeer(ZTLS_ERROR_RECORD_SIZE, is13 ? "TLS 1.3 protected record size is invalid"
                                                     : "TLS 1.2 protected record size is invalid");
}

bool openRecord(ztlsrecordkey& key, const ztlsrecord& record, bytes output, Content* content) {
  ByteReader payload(record.Payload);
  uint64 counter = key.ExplicitNonceSize ? payload.u64() : key.Sequence;
  size_t textSize = openedSize(key, record);
  // On failure `Sequence` stays where it was, so a rejected record doesn't put the key out of step
  // with the peer.
  if (!Aead(key, counter, record.Type, textSize).open(payload.rest().data(), output)) {
    return kOpen.wrapAs(ZERR_PROTOCOL, ZTLS_ERROR_CIPHER, "TLS record authentication failed");
  }
  *content = {record.Type, {output, textSize}};
  if (key.Version == ZTLS_VERSION_13 && !unwrapInner(content->data, content)) return false;
  key.Sequence++;
  return true;
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsRecordKeyInit(ztlsrecordkey* key, ztlsversion version, ztlscipher cipher,
                         zbytesview secret, zbytesview iv) {
  constexpr Call kInit{kErrors, "initialize-record-key"};
  if (!key || !secret.Data || !iv.Data) return kInit.refuse("TLS record key input is invalid");
  const ztlscipherinfo* suite = findCipher(cipher);
  if (!suite || suite->Version != version) {
    return kInit.fail(ZERR_UNSUPPORTED, ZTLS_ERROR_CIPHER,
                      "TLS version and cipher suite are not supported together");
  }
  if (secret.Size != suite->KeySize || iv.Size != suite->IvSize) {
    return kInit.fail(ZERR_VALUE, ZTLS_ERROR_CIPHER, "TLS record key or IV has the wrong size");
  }
  crypto::Secret<ztlsrecordkey> fresh;  // The inputs may lie in the old key.
  initKey(fresh, *suite, secret.Data, iv.Data);
  *key = fresh;
  return true;
}

void zrtTlsRecordKeyWipe(ztlsrecordkey* key) {
  if (key) crypto::wipe(*key);
}

void zrtTlsRecordNonce(void* nonce, const void* iv, uint64 sequence) {
  if (!nonce || !iv) return zrtSetErrorKind(ZERR_ARGUMENT);
  makeNonce(static_cast<bytes>(nonce), static_cast<cbytes>(iv), sequence);
}

size_t zrtTlsRecordSealedSize(const ztlsrecordkey* key, size_t plainSize, size_t padding) {
  if (!key || !key->Ready || plainSize > kMaxContent) return 0;
  // Comparing the padding with the room left, instead of adding first, keeps a padding of SIZE_MAX
  // from overflowing. The check above keeps this subtraction from wrapping.
  size_t mostPadding = key->Version == ZTLS_VERSION_13 ? kMaxContent - plainSize : 0;
  return padding <= mostPadding ? recordSize(*key, plainSize + padding) : 0;
}

bool zrtTlsRecordSeal(ztlsrecordkey* key, ztlsrecordtype type, zbytesview plain, size_t padding,
                      void* output, size_t capacity, size_t* written) {
  if (written) *written = 0;
  if (!written || !output || !key || !isValid(plain)) return kSeal.refuse(kInvalidCall);
  if (!checkReady(kSeal, *key)) return false;
  if (!isProtectedType(type)) {
    return kSeal.fail(ZERR_VALUE, ZTLS_ERROR_RECORD_TYPE, "TLS protected record type is invalid");
  }
  if (!checkNotWornOut(kSeal, *key)) return false;
  size_t size = zrtTlsRecordSealedSize(key, plain.Size, padding);
  if (size == 0) {
    return kSeal.fail(ZERR_RANGE, ZTLS_ERROR_RECORD_SIZE,
                      "TLS protected record exceeds its version limit");
  }
  if (capacity < size) {
    return kSeal.fail(ZERR_RANGE, ZTLS_ERROR_RECORD_BUFFER,
                      "TLS protected record output buffer is too small");
  }
  auto record = static_cast<bytes>(output);
  // The content moves first because `plain` may lie inside `output`, where the header, the nonce
  // or the tag would otherwise overwrite it.
  if (plain.Size) std::memmove(record + contentOffset(*key), plain.Data, plain.Size);
  if (!sealRecord(*key, type, record, plain.Size, padding)) return false;
  *written = size;
  return true;
}

bool zrtTlsRecordOpen(ztlsrecordkey* key, const ztlsrecord* record, void* output, size_t capacity,
                      ztlsrecordtype* type, size_t* size) {
  if (size) *size = 0;
  if (!size || !record || !key || !output || !type) return kOpen.refuse(kInvalidCall);
  if (!isValid(record->Payload)) return kOpen.refuse("TLS protected record payload is invalid");
  if (!checkReady(kOpen, *key) || !checkSealed(*key, *record)) return false;
  // The buffer must hold the whole decrypted text, so in TLS 1.3 also the type byte and the
  // padding, which are stripped only afterwards. checkSealed has to come first, since openedSize
  // subtracts without checking.
  if (capacity < openedSize(*key, *record)) {
    return kOpen.fail(ZERR_RANGE, ZTLS_ERROR_RECORD_BUFFER,
                      "TLS plaintext output buffer is too small");
  }
  Content content;
  if (!openRecord(*key, *record, static_cast<bytes>(output), &content)) return false;
  *type = content.type;
  *size = content.data.size();
  return true;
}
