// The signature by which a peer shows that it holds the key of its certificate.
#include "zrt/core/bytes.h"
#include "zrt/crypto/secret.h"
#include "zrt/tls/key_scheme.h"
#include "zrt/tls/message/messages.h"
#include "zrt/tls/verifier.h"
#include "zrt/x509/der.h"

namespace zrt::tls {
namespace {

// The curve's type and name, and a key behind its length.
constexpr size_t kMinParametersSize = 4, kMaxParametersSize = kMinParametersSize + 255;

// Under TLS 1.2 a P-384 key is thus judged as P-256 and may go with an ECDSA scheme of another
// hash. Under TLS 1.3 the key's real type decides.
bool suitsKey(ztlsversion version, ztlssignature scheme, const zx509pubkey& key) {
  // TLS 1.2 doesn't tie a scheme to a curve, so there any curve stands for all.
  bool anyCurve = version == ZTLS_VERSION_12 && key.Type == X509_KEY_EC;
  ztlsidentitytype type = anyCurve ? ZTLS_IDENTITY_ECDSA_P256 : identityTypeOf(key);
  // These two types are turned away whatever the scheme. The first can't match an EC key under TLS
  // 1.2, which by now counts as P-256.
  return type != ZTLS_IDENTITY_ECDSA_P521 && type != ZTLS_IDENTITY_ED448 &&
         zrtTlsSignatureCompatible(version, scheme, type);
}

// The key is matched to the scheme before any signature is computed. Both failures are laid to the
// peer, whereas the callers `refuse` bad arguments as their own caller's mistake. `invalid` is
// wrapped around the error only when the verification fails.
bool verify(const Call& call, ztlsversion version, ztlssignature scheme, zbytesview content,
            zbytesview signature, const zx509pubkey& key, cstr invalid) {
  if (!suitsKey(version, scheme, key)) {
    return call.failPeer("TLS signature scheme and certificate key are incompatible");
  }
  zx509signature parameters = x509SchemeOf(scheme);
  return zrtX509SignatureVerify(&parameters, content, signature, &key) ||
         call.wrap(invalid, ZERR_PROTOCOL);
}

// Both bounds are included. A null view fails even when its size is 0.
bool hasSize(zbytesview view, size_t least, size_t most) {
  return view.Data && view.Size >= least && view.Size <= most;
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

// The signed content depends on the signer's role as well as the hash, so a server's signature
// can't be passed off as a client's.
bool zrtTls13CertificateVerifySignature(ztlsrole signer, ztlssignature scheme, zbytesview hash,
                                        zbytesview signature, const zx509pubkey* key) {
  constexpr Call kVerify = verifyCall("verify-tls13-certificate-signature");
  crypto::SecretBytes<kMaxSignedContentSize> content;
  size_t size = zrtTls13CertificateVerifyContentSize(signer, hash.Size);
  // The order matters: the encoder runs only once the size is known to be other than 0 and the
  // signature and key are there.
  if (size == 0 || !x509::hasBytes(signature) || !key ||
      !zrtTls13CertificateVerifyContentEncode(signer, hash, content.data(), size)) {
    return kVerify.refuse("TLS 1.3 CertificateVerify input is invalid");
  }
  return verify(kVerify, ZTLS_VERSION_13, scheme, {content.data(), size}, signature, *key,
                "TLS 1.3 CertificateVerify signature is invalid");
}

bool zrtTls12ServerKeyExchangeVerify(ztlssignature scheme, zbytesview clientRandom,
                                     zbytesview serverRandom, zbytesview parameters,
                                     zbytesview signature, const zx509pubkey* key) {
  constexpr Call kVerify = verifyCall("verify-tls12-server-key-exchange");
  if (!hasSize(clientRandom, ZTLS_RANDOM_SIZE, ZTLS_RANDOM_SIZE) ||
      !hasSize(serverRandom, ZTLS_RANDOM_SIZE, ZTLS_RANDOM_SIZE) ||
      !hasSize(parameters, kMinParametersSize, kMaxParametersSize) || !x509::hasBytes(signature) ||
      !key) {
    return kVerify.refuse("TLS 1.2 ServerKeyExchange signature input is invalid");
  }
  // Holds the largest input the size checks let through, so they must stay ahead of the copying.
  // An X25519 key of 32 bytes makes 4 + 32 = 36 bytes of parameters, and 100 with the two randoms.
  uint8 room[2 * ZTLS_RANDOM_SIZE + kMaxParametersSize];
  ByteWriter content(room);
  // The signature covers exactly this order. The randoms tie it to one handshake, so that it can't
  // be replayed in another.
  for (zbytesview part : {clientRandom, serverRandom, parameters}) content.put(part);
  return verify(kVerify, ZTLS_VERSION_12, scheme, bytesView(content.written()), signature, *key,
                "TLS 1.2 ServerKeyExchange signature is invalid");
}
