// Handshake messages as the handshakes use them. They are read by the exported parsers
// (zrt/tls_message.h, zrt/tls_certificate.h); here are the writers, which trust their arguments.
//
//   auto message = beginMessage(out, ZTLS_HANDSHAKE_SERVER_HELLO);
//   writeServerHelloFields(out, hello);
//   auto extensions = out.prefixed<2>();
//   writeServerKeyShare(out, share);
//
// Finished, KeyUpdate, ServerHelloDone and EncryptedExtensions are too simple to need a writer.
#pragma once

#include "zrt/tls/message/extensions.h"
#include "zrt/tls/registry.h"
#include "zrt/tls_certificate.h"
#include "zrt/tls_message.h"

namespace zrt::tls {

// What is put while the result lives is the message's body.
inline auto beginMessage(ByteWriter& out, ztlshandshaketype type) {
  out.u8(type);
  return out.prefixed<3>();
}

// The random that makes a ServerHello a HelloRetryRequest.
zbytesview retryRandom();

// All that comes before the extensions.
void writeClientHelloFields(ByteWriter& out, const ztlsclienthello& hello);
void writeServerHelloFields(ByteWriter& out, const ztlsserverhello& hello);

struct CertificateGrammar {
  static constexpr Syntax syntax{{kErrors, "read-certificates"}, ZTLS_ERROR_CERTIFICATE};
  ztlscertificateentry read(Parser& in) const;

  ztlsversion version;
};
inline List<CertificateGrammar> entriesOf(const ztlscertificatemessage& message) {
  return List<CertificateGrammar>(message.Entries, {message.Version});
}

// What is put while the result lives is the list of entries.
inline auto beginCertificates(ByteWriter& out, ztlsversion version, zbytesview context = {}) {
  if (version == ZTLS_VERSION_13) out.putPrefixed<1>(context);
  return out.prefixed<3>();
}
void writeCertificateEntry(ByteWriter& out, ztlsversion version, const ztlscertificateentry& entry);

// The body of CertificateVerify, and what follows the parameters in ServerKeyExchange.
void writeSignature(ByteWriter& out, const ztlscertificateverify& verify);
void writeKeyExchangeParameters(ByteWriter& out, uint16 group, zbytesview publicKey);

// What a TLS 1.3 CertificateVerify signs.
constexpr size_t kSignedContentPrefixSize = 98;
constexpr size_t kMaxSignedContentSize = kSignedContentPrefixSize + kMaxHashSize;
void writeSignedContent(ByteWriter& out, ztlsrole signer, zbytesview transcriptHash);

void writeSessionTicket(ByteWriter& out, const ztlssessionticket& ticket);

}  // namespace zrt::tls
