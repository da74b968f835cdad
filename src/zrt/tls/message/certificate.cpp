// The Certificate message. TLS 1.3 adds a context in front, and extensions to each entry.
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

using Entries = std::span<const ztlscertificateentry>;

// Shared by checkEntries and zrtTlsCertificateSize. The encoder calls the latter, so bad entries
// are reported under this operation there too.
constexpr Syntax kSize{{kErrors, "size-certificate-message"}, ZTLS_ERROR_CERTIFICATE, ZERR_VALUE};
constexpr cstr kBodyTooLong = "TLS Certificate body exceeds the 24-bit wire limit";
constexpr cstr kListTooLong = "TLS Certificate list exceeds the 24-bit wire limit";

// Both the measuring and the encoding pass run through here, so the computed size and the written
// bytes can't drift apart.
void writeCertificates(ByteWriter& out, ztlsversion version, zbytesview context, Entries entries) {
  auto list = beginCertificates(out, version, context);
  for (const ztlscertificateentry& entry : entries) writeCertificateEntry(out, version, entry);
}

bool checkEntries(ztlsversion version, Entries entries) {
  // This writer has no buffer and only counts, so the limit is tested with the same code that lays
  // out the entries.
  ByteWriter list;
  for (const ztlscertificateentry& entry : entries) {
    bool tls13 = version == ZTLS_VERSION_13;
    if (!isFilled(entry.Data, kMax24) || !isValid(entry.Extensions) ||
        (tls13 && entry.Extensions.Size > kMax16)) {
      return kSize.fail("TLS Certificate entry is not encodable");
    }
    if (!tls13 && entry.Extensions.Size) {
      return kSize.fail("TLS 1.2 Certificate entry cannot carry extensions");
    }
    // The walk over the extensions reports its own error, so none is added here.
    if (!Extensions(entry.Extensions).check()) return false;
    writeCertificateEntry(list, version, entry);
    // Testing after each entry stops the count at the first one that crosses the limit, however
    // many follow.
    if (list.size() > kMax24) return kSize.fail(kListTooLong);
  }
  return true;
}

}  // namespace

ztlscertificateentry CertificateGrammar::read(Parser& in) const {
  in.requireMore(3, "TLS Certificate entry length is truncated");
  ztlscertificateentry entry{in.filledVector<3>("TLS Certificate entry is empty or truncated")};
  // A TLS 1.2 entry ends with the certificate. Reading on would take the next entry's length for
  // extensions.
  if (version == ZTLS_VERSION_12) return entry;
  entry.Extensions = in.vector<2>();
  in.require(in.ok(), "TLS 1.3 Certificate entry extensions are truncated");
  // The framing was sound but the extensions inside were not. The failed check has its own error,
  // so the parser is only told to stop.
  if (!Extensions(entry.Extensions).check()) in.giveUp();
  return entry;
}

// A certificate of 500 bytes takes 503 in TLS 1.2. In TLS 1.3 it takes 505 even without
// extensions, because their two-byte length is still written.
void writeCertificateEntry(ByteWriter& out, ztlsversion version,
                           const ztlscertificateentry& entry) {
  out.putPrefixed<3>(entry.Data);
  if (version == ZTLS_VERSION_13) out.putPrefixed<2>(entry.Extensions);
}

}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsCertificateParse(ztlsversion version, zbytesview body, ztlscertificatemessage* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-certificate-message"}, ZTLS_ERROR_CERTIFICATE};
  if (!kSyntax.checkCall(body, output, "TLS Certificate input or output is invalid") ||
      !kSyntax.checkVersion(version)) {
    return false;
  }
  if (body.Size > kMax24) return kSyntax.call.failPeer(ZTLS_ERROR_LIMIT, kBodyTooLong);
  Parser in(kSyntax, body);
  ztlscertificatemessage message{version};
  if (version == ZTLS_VERSION_13) {
    // The context has a one-byte length in front. An empty context still takes that byte, and TLS
    // 1.2 has neither.
    message.RequestContext = in.take(in.u8());
    in.require(in.ok(), "TLS 1.3 Certificate request context is truncated");
  }
  in.requireMore(3, "TLS Certificate list length is truncated");
  message.Entries = in.finalVector<3>("TLS Certificate list length is inconsistent");
  // The entries are walked only once the outer lengths agree, and the message is published only
  // after every entry has passed.
  return in.ok() && entriesOf(message).check() && in.publish(message, output);
}

// Checks the fields again because the caller may have filled in the message without the parser.
// The entries aren't walked here, so a malformed one shows up when the cursor reaches it.
bool zrtTlsCertificateEntries(const ztlscertificatemessage* message,
                              ztlscertificatecursor* cursor) {
  constexpr Syntax kInit{{kErrors, "init-certificate-entries"}, ZTLS_ERROR_CERTIFICATE};
  if (!message || !cursor || !isValid(message->RequestContext) || !isValid(message->Entries)) {
    return kInit.call.refuse("TLS Certificate message or cursor is invalid");
  }
  if (!kInit.checkVersion(message->Version)) return false;
  if (message->Version == ZTLS_VERSION_12 && message->RequestContext.Size) {
    return kInit.fail("TLS 1.2 Certificate cannot carry a request context");
  }
  if (message->RequestContext.Size > kMax8 || message->Entries.Size > kMax24) {
    return kInit.fail("TLS Certificate message fields exceed their wire limits");
  }
  *cursor = {message->Version, message->Entries, 0};
  return true;
}

ztlsitemresult zrtTlsCertificatesRead(ztlscertificatecursor* cursor, ztlscertificateentry* entry) {
  CertificateGrammar grammar{};
  if (isCursor(cursor) && entry) {
    // The version travels in the cursor, and the assignment inside the call hands it to the
    // grammar, which needs it to tell whether entries have extensions. An invalid cursor or a null
    // entry skips this block and is left to readAtCursor.
    if (!grammar.syntax.checkVersion(grammar.version = cursor->Version)) return ZTLS_ITEM_ERROR;
    if (cursor->Data.Size > kMax24) {
      grammar.syntax.call.failPeer(ZTLS_ERROR_LIMIT, kListTooLong);
      return ZTLS_ITEM_ERROR;
    }
  }
  return readAtCursor(grammar, cursor, entry, "TLS Certificate cursor or output is invalid");
}

// Returns 0 on failure. That can't be mistaken for a size, since the list length alone takes 3
// bytes.
size_t zrtTlsCertificateSize(ztlsversion version, zbytesview context,
                             const ztlscertificateentry* array, size_t count) {
  if (!isValid(context) || !isArray(array, count)) {
    kSize.call.fail(ZERR_VALUE, ZTLS_ERROR_ARGUMENT,
                    "TLS Certificate entries or request context are invalid");
    return 0;
  }
  if (!kSize.checkVersion(version)) return 0;
  // The limit of 0 makes any context an error in TLS 1.2.
  if (context.Size > (version == ZTLS_VERSION_13 ? kMax8 : 0)) {
    return kSize.fail("TLS Certificate request context is not encodable").as(0);
  }
  Entries entries(array, count);
  if (!checkEntries(version, entries)) return 0;
  size_t size =
      measure([&](ByteWriter& out) { writeCertificates(out, version, context, entries); });
  // The list may fit while the body doesn't: a list of 16777215 bytes passes checkEntries, but its
  // 3 length bytes bring the body to 16777218.
  return size <= kMax24 ? size : kSize.fail(kBodyTooLong).as(0);
}

bool zrtTlsCertificateEncode(ztlsversion version, zbytesview context,
                             const ztlscertificateentry* array, size_t count, void* output,
                             size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-certificate-message"}, kSize.code, "TLS Certificate"};
  // Sizing also validates the version, context and entries, so it has to come before anything is
  // written.
  size_t size = zrtTlsCertificateSize(version, context, array, count);
  if (!kEncoder.checkRoom(output, capacity, size)) return false;
  Entries entries(array, count);
  for (const ztlscertificateentry& entry : entries) {
    // Only the bytes about to be written count as the destination, not the full capacity. This
    // loop covers the data the entries point to, while the context and the array itself are handed
    // to encode().
    if (Region(output, size).overlapsAny({entry.Data, entry.Extensions})) {
      return kEncoder.failOverlap();
    }
  }
  return kEncoder.encode(
      output, capacity, size, {context, {array, entries.size_bytes()}},
      [&](ByteWriter& out) { writeCertificates(out, version, context, entries); });
}
