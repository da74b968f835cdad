// A certificate, field by field (RFC 5280, 4.1).
#include "zrt/x509/fields.h"
#include "zrt/x509/oid.h"

namespace zrt::x509 {
namespace {

// Walks the encoding once, from the outside in, and fills cert_ on the way. The byte views it
// stores point into the caller's DER, which must outlive the certificate. The first failure ends
// the walk through the && chains, and its error names the element at fault.
class CertificateParser {
 public:
  CertificateParser(zbytesview der, zx509cert& cert) : op_{"x509-parse", der}, cert_(cert) {}

  bool parse() {
    Der whole, tbs, algorithm, signature;
    if (!op_.parse(op_.object, whole, X509_ERROR_DER,
                   "certificate is not one complete canonical DER value")) {
      return false;
    }
    if (!whole.split(tbs, algorithm, signature)) {
      return malformed(X509_ERROR_CERTIFICATE,
                       "Certificate must contain exactly TBS, algorithm and signature", whole);
    }
    cert_.Raw = whole.Raw;
    // The TBS goes first, because it fills the TbsSignature that the outer algorithm is compared
    // with.
    if (!readTbs(tbs) || !readAlgorithm(op_, algorithm, cert_.SignatureAlgorithm)) return false;
    // The comparison is of raw bytes, so an algorithm with NULL parameters differs from the same
    // one without parameters.
    if (!sameBytes(algorithm.Raw, cert_.TbsSignature.Raw)) {
      return malformed(X509_ERROR_ALGORITHM, "TBS and outer signature AlgorithmIdentifier differ",
                       algorithm);
    }
    return signature.asWholeBytes(cert_.Signature) ||
           malformed(X509_ERROR_SIGNATURE,
                     "certificate signature must be a nonempty octet-aligned BIT STRING",
                     signature);
  }

 private:
  // The result counts as false, so it can end a `||` chain or be returned from a bool method. The
  // bytes of `at` let the error tell the offset.
  X509Failed malformed(zx509error code, cstr message, const Der& at) const {
    return op_.malformed(code, message, at.Raw);
  }

  bool readTbs(const Der& tbs) {
    if (!tbs.is(kSequence)) {
      return malformed(X509_ERROR_CERTIFICATE, "TBSCertificate must be a DER sequence", tbs);
    }
    DerReader fields(tbs);
    // A missing field has no bytes of its own, so the error points at the whole TBS.
    auto take = [&](Der& field) {
      return fields.next(field) ||
             malformed(X509_ERROR_CERTIFICATE, "TBSCertificate is missing a required field", tbs);
    };
    Der serial, algorithm, issuer, validity, subject, keyInfo;
    // The key is thrown away. Reading it here makes a certificate with a bad key fail at once, and
    // not when the key is first used.
    zx509pubkey key;
    // The operands run from left to right, which is the order of the fields in the encoding. The
    // version must be known before the optional fields, since it decides which of them are
    // allowed.
    bool complete = readVersion(fields) &&                                                   //
                    take(serial) && readSerial(op_, serial, cert_.Serial) &&                 //
                    take(algorithm) && readAlgorithm(op_, algorithm, cert_.TbsSignature) &&  //
                    take(issuer) && checkName(op_, issuer, EmptyName::kRefused) &&           //
                    take(validity) && readValidity(validity) &&                              //
                    take(subject) && checkName(op_, subject, EmptyName::kAllowed) &&         //
                    take(keyInfo) && readPublicKey(op_, keyInfo, key) &&                     //
                    readOptionalFields(fields);
    if (!complete) return false;
    cert_.Tbs = tbs.Raw;
    cert_.Issuer = issuer.Raw;
    cert_.Subject = subject.Raw;
    cert_.SubjectPublicKeyInfo = keyInfo.Raw;
    // This has to wait until the optional fields are read, because the alternative names are
    // looked up in cert_.Extensions.
    return !subject.empty() || hasCriticalAltNames() ||
           malformed(X509_ERROR_NAME, "empty certificate subject requires a nonempty critical SAN",
                     subject);
  }

  // The version is the optional field [0]. Without it the certificate is v1, and the reader still
  // stands before the serial number.
  bool readVersion(DerReader& fields) {
    cert_.Version = X509_VERSION_1;
    Der field, integer;
    if (!fields.next(constructed(0), field)) return true;
    uint64 number;
    // The encoded number is one less than the version: 1 is v2 and 2 is v3. An explicit 0 is
    // refused, because DER leaves out a default value.
    if (!field.unwrap(integer) || !integer.asUnsigned(number) || (number != 1 && number != 2)) {
      return malformed(X509_ERROR_VERSION, "explicit certificate version must be v2 or v3", field);
    }
    cert_.Version = zx509version(number + 1);
    return !fields.done() ||
           op_.malformed(X509_ERROR_CERTIFICATE, "TBSCertificate ends after its version");
  }

  bool readValidity(const Der& validity) {
    Der from, until;
    if (!validity.split(from, until)) {
      return malformed(X509_ERROR_TIME, "certificate validity must contain exactly two times",
                       validity);
    }
    if (!readTime(op_, from, cert_.NotBefore) || !readTime(op_, until, cert_.NotAfter))
      return false;
    // Equal times pass; such a certificate is valid for a single instant.
    return cert_.NotBefore <= cert_.NotAfter ||
           malformed(X509_ERROR_TIME, "certificate notAfter precedes notBefore", validity);
  }

  // Accepts the tags [1], [2] and [3], any of them absent, in rising order. Since `previous`
  // starts at 0, one comparison refuses tag 0, repeats and steps back: after [2], a [1] fails
  // because 1 <= 2.
  bool readOptionalFields(DerReader& fields) {
    uint32 previous = 0;
    for (Der field; fields.next(field); previous = field.Tag.Number) {
      uint32 number = field.Tag.Number;
      if (field.Tag.Class != ZASN1_CONTEXT || number <= previous || number > 3) {
        return malformed(X509_ERROR_CERTIFICATE,
                         "TBSCertificate optional fields are unknown or out of order", field);
      }
      if (!readOptionalField(field)) return false;
    }
    return true;
  }

  bool readOptionalField(const Der& field) {
    switch (field.Tag.Number) {
      case 1:
        return readUniqueId(field, cert_.IssuerUniqueId, cert_.IssuerUniqueIdUnusedBits,
                            "issuerUniqueID requires v2 or v3 primitive encoding");
      case 2:
        return readUniqueId(field, cert_.SubjectUniqueId, cert_.SubjectUniqueIdUnusedBits,
                            "subjectUniqueID requires v2 or v3 primitive encoding");
      // The caller has let through nothing but 1 to 3, so this is 3.
      default:
        return readExtensions(field);
    }
  }

  // The tag [1] or [2] stands in place of the BIT STRING's own, so the value begins directly with
  // the count of unused bits. In 81 02 07 80 that count is 7, and one bit is left of the byte 80.
  // An empty value lacks the count and is refused.
  bool readUniqueId(const Der& field, zbytesview& bits, uint8& unusedBits, cstr misplaced) {
    if (field.Tag.Constructed || cert_.Version == X509_VERSION_1) {
      return malformed(X509_ERROR_VERSION, misplaced, field);
    }
    if (!isContentOf(kBitString, field.Value)) {
      return malformed(X509_ERROR_CERTIFICATE,
                       "certificate unique identifier is not a canonical BIT STRING", field);
    }
    bits = bitsOf(field.Value);
    unusedBits = unusedBitsOf(field.Value);
    return true;
  }

  bool readExtensions(const Der& field) {
    if (!field.Tag.Constructed || cert_.Version != X509_VERSION_3) {
      return malformed(X509_ERROR_VERSION, "extensions require a v3 explicit encoding", field);
    }
    Der list;
    // Unlike the unique identifiers, this tag is wrapped around a complete sequence with a tag of
    // its own, hence the unwrapping.
    if (!field.unwrap(list) || !list.is(kSequence)) {
      return malformed(X509_ERROR_EXTENSION,
                       "extensions field must explicitly wrap one DER sequence", field);
    }
    cert_.Extensions = list.Raw;
    return checkExtensions(op_, list);
  }

  // Stands in for a missing subject, so a list that is absent, not critical or empty will not do.
  bool hasCriticalAltNames() const {
    zx509ext extension;
    Der names;
    return findExtension(op_, cert_.Extensions, oid::kSubjectAltName, extension) == X509_VALUE &&
           extension.Critical && DerReader(extension.Value).next(kSequence, names) &&
           !names.empty();
  }

  const DerCall op_;
  zx509cert& cert_;
};

}  // namespace
}  // namespace zrt::x509

using namespace zrt::x509;

bool zrtX509Parse(const void* data, size_t size, zx509cert* output) {
  zbytesview der{static_cast<cbytes>(data), size};
  if (!hasBytes(der) || !output) return refuse();
  return publish(output, [&](zx509cert& cert) { return CertificateParser(der, cert).parse(); });
}

// Both ends belong to the period.
bool zrtX509ValidAt(const zx509cert* cert, ztime time) {
  if (!cert) return refuse();
  return cert->NotBefore <= time && time <= cert->NotAfter;
}
