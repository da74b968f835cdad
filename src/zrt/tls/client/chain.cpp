/*
 * Turns the body of the server's Certificate message into parsed certificates and the public key
 * of the first. The message is copied, split and checked for shape before any certificate is
 * parsed. Whether the chain is trusted is not decided here.
 */
#include "zrt/tls/client/chain.h"

#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

constexpr Call kProcess{kErrors, "process-server-certificate"};
constexpr cstr kNoMemory = "TLS server certificate snapshot allocation failed";

Failed wrap(cstr message) { return kProcess.wrap(ZTLS_ERROR_VERIFY, message, ZERR_PROTOCOL); }

bool checkShape(const ztlscertificatemessage& message) {
  if (message.RequestContext.Size) {
    return kProcess.failPeer(ZTLS_ERROR_CERTIFICATE,
                             "TLS server Certificate request context is not empty");
  }
  // The client asks for no certificate extensions, so one in any entry is an error.
  for (const ztlscertificateentry& entry : entriesOf(message)) {
    if (!entry.Extensions.Size) continue;
    return kProcess.failPeer(ZTLS_ERROR_EXTENSION,
                             "TLS server sent an unrequested Certificate extension");
  }
  return message.Entries.Size ||
         kProcess.failPeer(ZTLS_ERROR_CERTIFICATE, "TLS server certificate chain is empty");
}

}  // namespace

bool ServerChain::read(ztlsversion version, zbytesview body) {
  // Parsing works on this copy, not on the caller's bytes. Use an object for one message only,
  // since a second would be appended to the first.
  if (!body_.append(asSpan(body))) return wrap(kNoMemory);
  ztlscertificatemessage message;
  if (!zrtTlsCertificateParse(version, bytesView(body_), &message) || !checkShape(message)) {
    return false;
  }
  for (const ztlscertificateentry& entry : entriesOf(message)) {
    zx509cert certificate;
    if (!zrtX509Parse(entry.Data.Data, entry.Data.Size, &certificate)) {
      return wrap("TLS server certificate DER parsing failed");
    }
    if (!certificates_.push(certificate)) return wrap(kNoMemory);
  }
  // The index is valid because checkShape has refused an empty chain.
  return zrtX509PublicKey(&certificates_[0], &publicKey_) ||
         wrap("TLS server certificate public key parsing failed");
}

}  // namespace zrt::tls
