// OpenSSL as the peer of a session in either role, in memory.
#pragma once

#include <openssl/err.h>
#include <openssl/ssl.h>

// The runtime has constants of these names.
#undef X509_VERSION_1
#undef X509_VERSION_2
#undef X509_VERSION_3

#include "testing/test.h"
#include "zrt/tls/session_testing.h"

namespace zrt::tls {

using SslContextPtr = Handle<SSL_CTX, SSL_CTX_free>;
using SslSessionPtr = Handle<SSL_SESSION, SSL_SESSION_free>;

class OpenSslPeer {
 public:
  // `role` is the peer's own. Settings can be made on `ssl()` up to the first `exchange`.
  OpenSslPeer(SSL_CTX* context, ztlsrole role) : ssl_(SSL_new(context)) {
    SSL_set_bio(ssl(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    role == ZTLS_CLIENT ? SSL_set_connect_state(ssl()) : SSL_set_accept_state(ssl());
  }

  SSL* ssl() const { return ssl_.get(); }

  // Leaves only this suite, and so this version.
  bool useOnly(ztlscipher cipher) {
    const ztlsversion version = zrtTlsCipherInfo(cipher)->Version;
    const char* name = OPENSSL_cipher_name(zrtTlsCipherName(cipher));
    return SSL_set_min_proto_version(ssl(), version) && SSL_set_max_proto_version(ssl(), version) &&
           (version == ZTLS_VERSION_13 ? SSL_set_ciphersuites : SSL_set_cipher_list)(ssl(), name);
  }

  // Application protocols, each behind a byte with its length.
  void offer(std::string_view protocols) {
    SSL_set_alpn_protos(ssl(), spanOf(protocols).data(), protocols.size());
  }

  // Lets the peer work, and returns what it has to send.
  std::string step(std::string_view input = {}) {
    BIO_write(SSL_get_rbio(ssl()), input.data(), input.size());
    char block[16384];
    ERR_clear_error();
    SSL_do_handshake(ssl());  // After early data, reading alone would not finish it.
    int size;
    while ((size = SSL_read(ssl(), block, sizeof block)) > 0) received_.append(block, size);
    if (SSL_get_error(ssl(), size) == SSL_ERROR_SSL && error_.empty()) {
      error_ = ERR_error_string(ERR_get_error(), nullptr);
    }
    std::string output;
    while ((size = BIO_read(SSL_get_wbio(ssl()), block, sizeof block)) > 0)
      output.append(block, size);
    return output;
  }

  // Carries bytes both ways until none are left, and returns whether both sides are still well.
  bool exchange(Session& session, size_t pieceSize = 16384) {
    for (std::string input; !(input = step(takeOutput(session))).empty();) {
      if (session.state() != ZTLS_STATE_FAILED) feedAndDrive(session, input, pieceSize);
    }
    return session.state() != ZTLS_STATE_FAILED && error_.empty();
  }

  bool write(std::string_view data) { return SSL_write(ssl(), data.data(), data.size()) > 0; }
  std::string takeReceived() { return std::exchange(received_, {}); }
  // OpenSSL's words for its first failure, which name the alert if it was sent one.
  const std::string& error() const { return error_; }

 private:
  Handle<SSL, SSL_free> ssl_;
  std::string received_, error_;
};

// Data of more than one record goes both ways, and then the peer closes.
inline void expectConversation(Session& session, OpenSslPeer& peer, size_t pieceSize = 16384) {
  ASSERT_TRUE(peer.exchange(session, pieceSize)) << peer.error() << zrtErrorMessage(zrtGetError());
  ASSERT_EQ(session.state(), ZTLS_STATE_READY);
  std::string data;
  for (int i = 0; data.size() < 20000; i++) data += std::to_string(i);
  EXPECT_EQ(writePlain(session, data), data.size());
  EXPECT_TRUE(peer.write(data) && peer.exchange(session, pieceSize));
  EXPECT_TRUE(takePlain(session) == data && peer.takeReceived() == data);
  SSL_shutdown(peer.ssl());
  EXPECT_TRUE(peer.exchange(session, pieceSize));
  EXPECT_EQ(session.state(), ZTLS_STATE_CLOSED);
  EXPECT_EQ(SSL_shutdown(peer.ssl()), 1);
}

}  // namespace zrt::tls
