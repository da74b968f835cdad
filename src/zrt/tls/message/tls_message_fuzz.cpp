// Every parser of a message body gets the input. A refusal must leave a PROTOCOL error, and what is
// accepted must encode to the same bytes.
#include <functional>
#include <vector>

#include "testing/fuzz.h"
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

using test::require;

// A success must leave no error behind, and a refusal no other kind than PROTOCOL. Clearing the
// error keeps one parser's refusal from being counted against the next.
bool accepted(bool verdict) {
  require(zrtErrorKind(zrtGetError()) == (verdict ? ZERR_NONE : ZERR_PROTOCOL));
  zrtClearError();
  return verdict;
}

// `encode(view, output, capacity)`
template <class View>
void roundTrip(zbytesview body, auto parse, auto encode) {
  View view;
  // Most random input ends here, which is a valid outcome.
  if (!accepted(parse(body, &view))) return;
  std::vector<uint8> output(body.Size);  // Zeros, like the empty vector that a hello leaves out.
  // The output is exactly as long as the body, so an encoder that needs more room fails, and one
  // that writes less is caught unless the rest of the body is zeros.
  require(encode(&view, output.data(), output.size()) && sameBytes(bytesView(output), body));
}

// The parser yields one packed list but the encoder takes an array, so the entries are first
// collected through a cursor.
bool encodeCertificate(const ztlscertificatemessage* message, void* output, size_t capacity) {
  ztlscertificatecursor cursor;
  require(zrtTlsCertificateEntries(message, &cursor));
  std::vector<ztlscertificateentry> entries;
  // An error ends the loop just as the end of the list does. Entries lost that way would show up
  // as a difference in the bytes.
  for (ztlscertificateentry entry; zrtTlsCertificatesRead(&cursor, &entry) == ZTLS_ITEM_VALUE;) {
    entries.push_back(entry);
  }
  return zrtTlsCertificateEncode(message->Version, message->RequestContext, entries.data(),
                                 entries.size(), output, capacity);
}

bool encodePsks(ztlspskcursor* cursor, void* output, size_t capacity) {
  std::vector<ztlspsk> psks;
  for (ztlspsk psk; zrtTlsPsksRead(cursor, &psk) == ZTLS_ITEM_VALUE;) psks.push_back(psk);
  // The writer puts a complete extension, whereas the parser took only its data. The buffer
  // therefore has room for the header too, and the copy below starts after it.
  std::vector<uint8> room(ZTLS_EXTENSION_HEADER_SIZE + capacity);
  ztlswriter writer{room.data(), room.size()};
  if (!zrtTlsWriterClientPsks(&writer, psks.data(), psks.size())) return false;
  // memcpy returns output, which converts to true when it is not null.
  return std::memcpy(output, &room[ZTLS_EXTENSION_HEADER_SIZE], capacity);
}

// Each parser gets the same bytes whatever the others made of them, so one input can exercise
// several formats.
void run(zbytesview body) {
  roundTrip<ztlsclienthello>(body, zrtTlsClientHelloParse, zrtTlsClientHelloEncode);
  roundTrip<ztlsserverhello>(body, zrtTlsServerHelloParse, zrtTlsServerHelloEncode);
  roundTrip<ztlspskcursor>(body, zrtTlsClientPsks, encodePsks);
  roundTrip<ztlscertificateverify>(body, zrtTlsCertificateVerifyParse,
                                   zrtTlsCertificateVerifyEncode);
  roundTrip<ztls12certificaterequest>(body, zrtTls12CertificateRequestParse,
                                      zrtTls12CertificateRequestEncode);
  roundTrip<ztlscertificatestatusmessage>(body, zrtTlsCertificateStatusParse,
                                          zrtTlsCertificateStatusEncode);
  roundTrip<ztlscompressedcertificate>(body, zrtTlsCompressedCertificateParse,
                                       zrtTlsCompressedCertificateEncode);
  for (ztlsversion version : {ZTLS_VERSION_12, ZTLS_VERSION_13}) {
    // These parsers take the version first. Binding it leaves the (body, view) call that roundTrip
    // makes.
    roundTrip<ztlssessionticket>(body, std::bind_front(zrtTlsSessionTicketParse, version),
                                 zrtTlsSessionTicketEncode);
    roundTrip<ztlscertificatemessage>(body, std::bind_front(zrtTlsCertificateParse, version),
                                      encodeCertificate);
  }
  // Where an encoder wants separate fields instead of the view, a lambda unpacks them; `output...`
  // stands for the buffer and its capacity.
  roundTrip<zbytesview>(body, zrtTlsEncryptedExtensionsParse, [](auto* view, auto... output) {
    return zrtTlsEncryptedExtensionsEncode(*view, output...);
  });
  roundTrip<ztls13certificaterequest>(
      body, zrtTls13CertificateRequestParse, [](auto* view, auto... output) {
        return zrtTls13CertificateRequestEncode(view->RequestContext, view->Extensions, output...);
      });
  roundTrip<ztls12serverkeyexchange>(body, zrtTls12ServerKeyExchangeParse,
                                     [](auto* view, auto... output) {
                                       // The parsed Parameters are not handed over. The encoder
                                       // rebuilds those bytes from the group and key, and the
                                       // comparison shows whether they agree.
                                       return zrtTls12ServerKeyExchangeEncode(
                                           view->Group, view->PublicKey, &view->Verify, output...);
                                     });
}

}  // namespace
}  // namespace zrt::tls

// The return value carries no verdict; a broken expectation shows itself through require.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  zrt::tls::run({data, size});
  return 0;
}
