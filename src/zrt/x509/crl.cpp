// A revocation list and its entries, field by field (RFC 5280, 5.1).
#include "zrt/core/record.h"
#include "zrt/x509/cursor.h"
#include "zrt/x509/fields.h"
#include "zrt/x509_crl.h"

namespace zrt::x509 {
namespace {

// Turns a DER revocation list into views and values, then answers lookups on the result. Parsing
// walks the entries once to check them but keeps just the raw list. The cursor functions decode
// them again later, one at a time, through the same readEntry, so both passes hold an entry to the
// same rules. The version travels with the cursor, because it decides whether an entry may have
// extensions. Find is a loop over that cursor, and the question about a certificate is a Find for
// its serial.
bool readEntry(const DerCall& op, const Der& value, zx509crlversion version, zx509crlentry& entry) {
  DerReader fields(value);
  // `extensions` starts out empty because its Raw is stored below even when the entry has none.
  // That also clears what a reused `entry` held from the one before.
  Der serial, date, extensions{};
  if (!value.is(kSequence) || !fields.next(serial) || !fields.next(date)) {
    return op.malformed(X509_ERROR_CRL_ENTRY,
                        "CRL entry must contain a serial number and revocation time", value.Raw);
  }
  if (!readSerial(op, serial, entry.Serial) || !readTime(op, date, entry.RevokedAt)) return false;
  if (fields.next(extensions)) {
    // In a v1 list a third field of whatever kind ends here, before its content is looked at.
    if (version != X509_CRL_VERSION_2) {
      return op.malformed(X509_ERROR_VERSION, "CRL entry extensions require a v2 CRL",
                          extensions.Raw);
    }
    if (!checkExtensions(op, extensions)) return false;
  }
  entry.Raw = value.Raw;
  entry.Extensions = extensions.Raw;
  // `entry` is already filled when a fourth field turns the result to false, so callers must go by
  // the result.
  return fields.done() ||
         op.malformed(X509_ERROR_CRL_ENTRY, "CRL entry contains trailing fields", value.Raw);
}

// One parse of one encoding. Fields are written straight into `crl_` as they are met, so after a
// failure it is partly filled and only the result of parse() counts.
class CrlParser {
 public:
  CrlParser(zbytesview der, zx509crl& crl) : op_{"x509-crl-parse", der}, crl_(crl) {}

  bool parse() {
    Der whole, tbs, algorithm, signature;
    if (!op_.parse(op_.object, whole, X509_ERROR_DER,
                   "CRL is not one complete canonical DER value")) {
      return false;
    }
    if (!whole.split(tbs, algorithm, signature)) {
      return malformed(X509_ERROR_CRL,
                       "CertificateList must contain exactly TBS, algorithm and signature", whole);
    }
    crl_.Raw = whole.Raw;
    // The TBS goes first, since it fills `TbsSignature`, which the comparison below needs.
    if (!readTbs(tbs) || !readAlgorithm(op_, algorithm, crl_.SignatureAlgorithm)) return false;
    // The algorithm is stated twice, and only the copy inside the TBS is covered by the signature.
    // Comparing the raw bytes makes a difference in the parameters count as well.
    if (!sameBytes(algorithm.Raw, crl_.TbsSignature.Raw)) {
      return malformed(X509_ERROR_ALGORITHM,
                       "TBS and outer CRL signature AlgorithmIdentifier differ", algorithm);
    }
    return signature.asWholeBytes(crl_.Signature) ||
           malformed(X509_ERROR_SIGNATURE,
                     "CRL signature must be a nonempty octet-aligned BIT STRING", signature);
  }

 private:
  X509Failed malformed(zx509error code, cstr message, const Der& at) const {
    return op_.malformed(code, message, at.Raw);
  }

  bool readTbs(const Der& tbs) {
    if (!tbs.is(kSequence) || tbs.empty()) {
      return malformed(X509_ERROR_CRL, "TBSCertList is not a nonempty DER sequence", tbs);
    }
    DerReader fields(tbs);
    // A missing field is reported at the whole TBS, as there is no field to point to.
    auto take = [&](Der& field) {
      return fields.next(field) ||
             malformed(X509_ERROR_CRL, "TBSCertList is missing a required field", tbs);
    };
    Der algorithm, issuer, thisUpdate, extra;
    // The order of this chain is the grammar, and the first failure stops it. The version must be
    // known before the entries and extensions are judged by it, and thisUpdate before nextUpdate
    // is compared with it.
    bool complete = readVersion(fields) &&                                                  //
                    take(algorithm) && readAlgorithm(op_, algorithm, crl_.TbsSignature) &&  //
                    take(issuer) && checkName(op_, issuer, EmptyName::kRefused) &&          //
                    take(thisUpdate) && readTime(op_, thisUpdate, crl_.ThisUpdate) &&       //
                    readNextUpdate(fields) && readEntries(fields) && readExtensions(fields);
    if (!complete) return false;
    crl_.Tbs = tbs.Raw;
    crl_.Issuer = issuer.Raw;
    // The readers of optional fields leave what they don't recognize in place, so a misplaced
    // field is still there at the end. With extensions before nextUpdate, readNextUpdate and
    // readEntries find nothing, readExtensions takes the extensions, and the time is left over.
    return !fields.next(extra) ||
           malformed(X509_ERROR_CRL,
                     "TBSCertList optional fields are unknown, out of order or trailing", extra);
  }

  // Version 1 is the default and is not encoded, so a list that doesn't begin with an INTEGER is
  // v1. The encoded number is one less than the version: 1 means v2, and a written 0 is refused
  // instead of being read as v1.
  bool readVersion(DerReader& fields) {
    crl_.Version = X509_CRL_VERSION_1;
    Der field;
    if (!fields.next(kInteger, field)) return true;
    if (uint64 number; !field.asUnsigned(number) || number != 1) {
      return malformed(X509_ERROR_VERSION, "an encoded CRL version must be v2", field);
    }
    crl_.Version = X509_CRL_VERSION_2;
    return !fields.done() || op_.malformed(X509_ERROR_CRL, "TBSCertList ends after its version");
  }

  bool readNextUpdate(DerReader& fields) {
    Der field;
    // Either time type will do. The flag is set in both outcomes but `NextUpdate` only for a time
    // that is there, so test the flag before using it.
    crl_.HasNextUpdate = fields.next(universal(ZASN1_UTC_TIME), field) ||
                         fields.next(universal(ZASN1_GENERALIZED_TIME), field);
    if (!crl_.HasNextUpdate) return true;
    // Equal times pass. A nextUpdate of 200101000000Z after a thisUpdate of 200101000001Z is one
    // second too early and fails.
    return readTime(op_, field, crl_.NextUpdate) &&
           (crl_.NextUpdate >= crl_.ThisUpdate ||
            malformed(X509_ERROR_TIME, "CRL nextUpdate precedes thisUpdate", field));
  }

  bool readEntries(DerReader& fields) {
    Der list;
    // Some authorities write an empty list, where there should be none.
    if (!fields.next(kSequence, list) || list.empty()) return true;
    // An absent and an empty list both return before this line, so readers needn't tell them
    // apart.
    crl_.Revoked = list.Raw;
    DerReader entries(list);
    // One entry is overwritten again and again: the loop is there for the checks, not for the
    // values.
    zx509crlentry entry;
    for (Der value; entries.next(value);) {
      if (!readEntry(op_, value, crl_.Version, entry)) return false;
    }
    return true;
  }

  bool readExtensions(DerReader& fields) {
    Der field, list;
    if (!fields.next(constructed(0), field)) return true;
    if (crl_.Version != X509_CRL_VERSION_2) {
      return malformed(X509_ERROR_VERSION, "CRL extensions require a v2 CRL", field);
    }
    if (!field.unwrap(list) || !list.is(kSequence)) {
      return malformed(X509_ERROR_EXTENSION,
                       "CRL extensions must explicitly wrap one Extensions sequence", field);
    }
    // The view kept is the inner sequence, without its [0] wrapper.
    crl_.Extensions = list.Raw;
    return checkExtensions(op_, list);
  }

  const DerCall op_;
  zx509crl& crl_;
};

}  // namespace
}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

// The list holds views of `data`, not copies, so the buffer must outlive the list and the entries
// read from it.
bool zrtX509CrlParse(const void* data, size_t size, zx509crl* output) {
  zbytesview der{static_cast<cbytes>(data), size};
  if (!hasBytes(der) || !output) return refuse();
  return publish(output, [&](zx509crl& crl) { return CrlParser(der, crl).parse(); });
}

// Both bounds are inclusive, and without nextUpdate a list has no end. There is no allowance for
// clock skew here, unlike in CrlValidator::checkTime.
bool zrtX509CrlValidAt(const zx509crl* crl, ztime time) {
  if (!crl) return refuse();
  return crl->ThisUpdate <= time && (!crl->HasNextUpdate || time <= crl->NextUpdate);
}

bool zrtX509CrlEntryInit(const zx509crl* crl, zx509crlcursor* cursor) {
  if (!crl || !cursor || !isValid(crl->Revoked)) return refuse();
  Der list{};
  // An empty view means no entries and gives a cursor with nothing to read. A nonempty one must
  // hold exactly one SEQUENCE.
  if (crl->Revoked.Size != 0 && !(DerReader(crl->Revoked).last(list) && list.is(kSequence))) {
    return DerCall{"x509-crl-entry-init"}.malformed(
        X509_ERROR_CRL_ENTRY, "revokedCertificates view is not one DER sequence");
  }
  *cursor = {list.cursor(), crl->Version};
  return true;
}

zx509result zrtX509CrlEntryRead(zx509crlcursor* cursor, zx509crlentry* output) {
  return advance(cursor, output, [&](const Der& value, zx509crlentry& entry) {
    const DerCall op{"x509-crl-entry-read", {cursor->Items.Data, cursor->Items.Size}};
    return readEntry(op, value, cursor->Version, entry);
  });
}

// Searches from the front and decodes each entry on the way, so the cost grows with the list, and
// the first entry with the serial wins. X509_DONE means "not listed" and must be kept apart from
// X509_ERROR, where the search itself failed.
zx509result zrtX509CrlFind(const zx509crl* crl, zbytesview serial, zx509crlentry* output) {
  if (!hasBytes(serial)) return refuse();
  zx509crlcursor entries;
  if (!zrtX509CrlEntryInit(crl, &entries)) return X509_ERROR;
  return findIn(entries, zrtX509CrlEntryRead, [&](const zx509crlentry& entry) {
    if (!sameBytes(entry.Serial, serial)) return X509_DONE;
    // `output` may be null when just the answer is wanted.
    setOptional(output, entry);
    return X509_VALUE;
  });
}

// Compares serials and nothing else. The caller must already know that the list speaks for the
// issuer of `cert`, and that it is genuine and current.
zx509result zrtX509CrlRevokes(const zx509crl* crl, const zx509cert* cert, zx509crlentry* entry) {
  return cert ? zrtX509CrlFind(crl, cert->Serial, entry) : refuse();
}
