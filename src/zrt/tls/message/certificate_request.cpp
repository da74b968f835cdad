// CertificateRequest in both versions, and the list of authorities that both carry.
#include "zrt/tls/message/messages.h"

namespace zrt::tls {
namespace {

constexpr Syntax kParseAuthorities{{kErrors, "parse-certificate-authorities"},
                                   ZTLS_ERROR_CERTIFICATE};

// One item of the authority list: a two-byte length and a name that isn't empty. The whole-list
// check and the cursor both read through it, so they agree on what an item is.
struct AuthorityGrammar {
  static zbytesview read(Parser& in) {
    // A lone trailing byte gets its own message here. Without this rule it would be reported as an
    // empty or truncated name.
    in.requireMore(2, "TLS certificate-authority name length is truncated");
    return in.filledVector<2>("TLS certificate-authority name is empty or truncated");
  }

  Syntax syntax;
};

// Takes the vector with its length prefix and hands out the names without it: 0003 0001aa gives
// 0001aa. An empty list, 0000, passes with empty names, so a caller that needs at least one name
// must check that itself.
bool parseAuthorities(const Syntax& syntax, zbytesview data, zbytesview* output) {
  if (!syntax.checkCall(data, output, "TLS certificate-authority vector is invalid")) return false;
  Parser in(syntax, data);
  in.requireAt(0, data.Size >= 2 && data.Size <= 2 + kMax16,
               "TLS certificate-authority vector is truncated or too long");
  zbytesview names = in.finalVector<2>("TLS certificate-authority vector length is inconsistent");
  // Walks all names before publishing, so the output is set only for a list that is well formed to
  // its end.
  return in.ok() && List<AuthorityGrammar>(names, {syntax}).check() && in.publish(names, output);
}

// Works on its own copy, so the caller's syntax keeps its code for later faults.
Syntax withCode(Syntax syntax, ztlserror code) {
  syntax.code = code;
  return syntax;
}

// Holds the rules that parsing and sizing share. AuthorityData is expected with its length prefix
// still on.
bool checkRequest12(const Syntax& syntax, const ztls12certificaterequest& request) {
  if (!isFilled(request.CertificateTypes, kMax8)) {
    return syntax.failAt("TLS 1.2 certificate-type list is empty or too long", 0);
  }
  // A parsed list can't break this, as its length came from two bytes. It matters for a struct
  // that a caller filled in for sizing or encoding.
  if (request.Signatures.Data.Size > kMax16) {
    return withCode(syntax, ZTLS_ERROR_LIMIT)
        .fail("TLS 1.2 signature list exceeds its 16-bit limit");
  }
  zbytesview names;
  // Signature faults carry the extension code, while authority faults keep the code of the
  // message. The names are read only to check them and are then dropped.
  return checkIds(withCode(syntax, ZTLS_ERROR_EXTENSION), request.Signatures, Repeats::kRefused) &&
         parseAuthorities(syntax, request.AuthorityData, &names);
}

// Measuring and encoding both run this, so the size and the bytes can't drift apart. AuthorityData
// goes out as it is because it already starts with its length; the other two fields get theirs
// here.
void writeRequest12(ByteWriter& out, const ztls12certificaterequest& request) {
  out.putPrefixed<1>(request.CertificateTypes);
  out.putPrefixed<2>(request.Signatures.Data);
  out.put(request.AuthorityData);
}

// Fills in the views that come from the extensions.
bool readExtensions13(const Syntax& syntax, ztls13certificaterequest& request) {
  // Scheme lists are parsed under a call name of their own, so their faults appear as
  // parse-signature-algorithms even when the request is being sized.
  auto readSchemes = [](zbytesview data, ztlsids* schemes) {
    return parseIds({kErrors, "parse-signature-algorithms"}, data, schemes, Repeats::kRefused);
  };
  if (!Extensions(request.Extensions).check()) return false;
  // Types without a branch here are skipped and cause no error.
  for (const ztlsextension& extension : Extensions(request.Extensions)) {
    if (extension.Type == ZTLS_EXTENSION_SIGNATURE_ALGORITHMS) {
      if (!readSchemes(extension.Data, &request.Signatures)) return false;
    } else if (extension.Type == ZTLS_EXTENSION_SIGNATURE_ALGORITHMS_CERT) {
      if (!readSchemes(extension.Data, &request.CertificateSignatures)) return false;
    } else if (extension.Type == ZTLS_EXTENSION_CERTIFICATE_AUTHORITIES) {
      zbytesview names;
      // The request keeps the extension data with its length prefix, the same form as in TLS 1.2,
      // so zrtTlsAuthorities can read either.
      if (!parseAuthorities(syntax, request.AuthorityData = extension.Data, &names)) return false;
      // Only an empty list gets past this line. Its fault is placed at the extension within the
      // extension vector, not within the body: for the body 00 0006 002f00020000 that is offset 0.
      if (names.Size) continue;
      return syntax.failAt("TLS 1.3 certificate-authority list cannot be empty",
                           offsetIn(request.Extensions, extension));
    }
  }
  // Of the extensions read above, this is the only one that must be there.
  return request.Signatures.Data.Size ||
         withCode(syntax, ZTLS_ERROR_EXTENSION)
             .fail("TLS 1.3 CertificateRequest lacks signature_algorithms");
}

}  // namespace
}  // namespace zrt::tls

using namespace zrt;
using namespace zrt::tls;

bool zrtTlsAuthorities(zbytesview data, ztlsauthoritycursor* cursor) {
  if (!cursor) {
    return kParseAuthorities.call.refuse("TLS certificate-authority cursor is invalid");
  }
  zbytesview names;
  // The cursor is set only after the whole list has passed, so a refused vector leaves it
  // unchanged.
  if (!parseAuthorities(kParseAuthorities, data, &names)) return false;
  *cursor = {names};
  return true;
}

ztlsitemresult zrtTlsAuthoritiesRead(ztlsauthoritycursor* cursor, zbytesview* name) {
  constexpr AuthorityGrammar kGrammar{
      {{kErrors, "read-certificate-authorities"}, ZTLS_ERROR_CERTIFICATE}};
  // A caller can fill in a cursor by hand, so one with more data than a 16-bit length can state is
  // passed on as null.
  return readAtCursor(kGrammar, cursor && cursor->Data.Size <= kMax16 ? cursor : nullptr, name,
                      "TLS certificate-authority cursor or output is invalid");
}

// Counts two bytes for the list length and two for each name's length: names of 1 and 3 bytes give
// 2 + 3 + 5 = 10. No names at all give 2, which differs from the 0 of a failure.
size_t zrtTlsAuthoritiesSize(const zbytesview* names, size_t count) {
  constexpr Syntax kSize{
      {kErrors, "size-certificate-authorities"}, ZTLS_ERROR_CERTIFICATE, ZERR_VALUE};
  if (!isArray(names, count)) {
    withCode(kSize, ZTLS_ERROR_ARGUMENT).fail("TLS certificate-authority name array is invalid");
    return 0;
  }
  size_t size = 0;
  for (zbytesview name : std::span(names, count)) {
    if (!isFilled(name, kMax16)) {
      return kSize.fail("TLS certificate-authority name is empty, invalid or too long").as(0);
    }
    // Tested after each name, so the sum stops soon after 65535 and can't wrap however long the
    // array is.
    if ((size += 2 + name.Size) > kMax16) {
      return kSize.fail("TLS certificate-authority vector exceeds its 16-bit limit").as(0);
    }
  }
  return 2 + size;
}

bool zrtTlsAuthoritiesEncode(const zbytesview* array, size_t count, void* output, size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-certificate-authorities"},
                             ZTLS_ERROR_CERTIFICATE,
                             "TLS certificate-authority"};
  size_t size = zrtTlsAuthoritiesSize(array, count);
  // Has to come before the span is made: a bad array has size 0, which ends the call here with the
  // error that the Size function left.
  if (!kEncoder.checkRoom(output, capacity, size)) return false;
  std::span names(array, count);
  // The number of names is known only at run time, so they can't go into the fixed list of inputs
  // that encode() checks. The array that holds the views is passed there instead.
  for (zbytesview name : names) {
    if (Region(output, size).overlaps(name)) return kEncoder.failOverlap();
  }
  auto write = [&](ByteWriter& out) {
    auto list = out.prefixed<2>();
    for (zbytesview name : names) out.putPrefixed<2>(name);
  };
  return kEncoder.encode(output, capacity, size, {{array, names.size_bytes()}}, write);
}

bool zrtTls12CertificateRequestParse(zbytesview body, ztls12certificaterequest* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-tls12-certificate-request"}, ZTLS_ERROR_CERTIFICATE};
  if (!kSyntax.checkCall(body, output, "TLS 1.2 CertificateRequest input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  ztls12certificaterequest request;
  in.requireAt(0, isFilled(body, kMax24), "TLS 1.2 CertificateRequest is empty or too long");
  request.CertificateTypes =
      in.filledVector<1>("TLS 1.2 certificate-type list is empty or truncated");
  // Two length fields must still follow, one for the signatures and one for the authorities.
  in.requireMore(4, "TLS 1.2 signature or authority vector is truncated");
  request.Signatures.Data = in.vector<2>();
  // The signature list must leave two bytes for the authority length. In 0140 00020403 00 it ends
  // at offset 6 of 7, so the fault is placed at offset 2, where the list began.
  in.require(in.offset() + 2 <= body.Size, "TLS 1.2 signature list is truncated");
  // Taken whole, prefix included, since checkRequest12 checks that length against the bytes that
  // follow it.
  request.AuthorityData = in.takeRest();
  return in.ok() && checkRequest12(kSyntax, request) && in.publish(request, output);
}

size_t zrtTls12CertificateRequestSize(const ztls12certificaterequest* request) {
  constexpr Syntax kSize{
      {kErrors, "size-tls12-certificate-request"}, ZTLS_ERROR_CERTIFICATE, ZERR_VALUE};
  // Broken views are refused as a misuse of the call before any rule about their content reads
  // them.
  if (!request || !isValid(request->CertificateTypes) || !isValid(request->Signatures.Data) ||
      !isValid(request->AuthorityData)) {
    return kSize.call.refuse("TLS 1.2 CertificateRequest fields are invalid").as(0);
  }
  if (!checkRequest12(kSize, *request)) return 0;
  // Runs the writer on a counter that has no output, so no sum of field sizes has to be kept in
  // step with it.
  return measure([&](ByteWriter& out) { writeRequest12(out, *request); });
}

bool zrtTls12CertificateRequestEncode(const ztls12certificaterequest* request, void* output,
                                      size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-tls12-certificate-request"},
                             ZTLS_ERROR_CERTIFICATE,
                             "TLS 1.2 CertificateRequest"};
  size_t size = zrtTls12CertificateRequestSize(request);
  return size && kEncoder.encode(
                     output, capacity, size,
                     {request->CertificateTypes, request->Signatures.Data, request->AuthorityData},
                     [copy = *request](ByteWriter& out) { writeRequest12(out, copy); });
}

bool zrtTls13CertificateRequestParse(zbytesview body, ztls13certificaterequest* output) {
  constexpr Syntax kSyntax{{kErrors, "parse-tls13-certificate-request"}, ZTLS_ERROR_CERTIFICATE};
  if (!kSyntax.checkCall(body, output, "TLS 1.3 CertificateRequest input or output is invalid")) {
    return false;
  }
  Parser in(kSyntax, body);
  in.requireAt(0, body.Size >= 3 && body.Size <= kMax24,
               "TLS 1.3 CertificateRequest is truncated or too long");
  ztls13certificaterequest request{in.vector<1>()};
  in.require(in.ok(), "TLS 1.3 certificate request context is truncated");
  // From here on faults concern the extensions and carry that code. Faults in the context before
  // this point keep the certificate code.
  in.blame(ZTLS_ERROR_EXTENSION);
  in.requireMore(2, "TLS 1.3 CertificateRequest extension length is truncated");
  request.Extensions =
      in.finalVector<2>("TLS 1.3 CertificateRequest extension length is inconsistent");
  return in.ok() && readExtensions13(kSyntax, request) && in.publish(request, output);
}

size_t zrtTls13CertificateRequestSize(zbytesview context, zbytesview extensions) {
  constexpr Syntax kSize{
      {kErrors, "size-tls13-certificate-request"}, ZTLS_ERROR_CERTIFICATE, ZERR_VALUE};
  if (!isValid(context) || !isValid(extensions)) {
    return kSize.call.refuse("TLS 1.3 CertificateRequest fields are invalid").as(0);
  }
  if (context.Size > kMax8 || extensions.Size > kMax16) {
    withCode(kSize, ZTLS_ERROR_LIMIT)
        .fail("TLS 1.3 CertificateRequest field exceeds its wire limit");
    return 0;
  }
  // Built only so that the parser's own check can run over the extensions; the views it fills in
  // are dropped.
  ztls13certificaterequest request{context, extensions};
  // An empty context with 6 bytes of extensions takes 1 + 0 + 2 + 6 = 9 bytes.
  return readExtensions13(kSize, request) ? 1 + context.Size + 2 + extensions.Size : 0;
}

bool zrtTls13CertificateRequestEncode(zbytesview context, zbytesview extensions, void* output,
                                      size_t capacity) {
  constexpr Encoder kEncoder{{kErrors, "write-tls13-certificate-request"},
                             ZTLS_ERROR_CERTIFICATE,
                             "TLS 1.3 CertificateRequest"};
  size_t size = zrtTls13CertificateRequestSize(context, extensions);
  return kEncoder.encode(output, capacity, size, {context, extensions}, [&](ByteWriter& out) {
    out.putPrefixed<1>(context);
    out.putPrefixed<2>(extensions);
  });
}
