/*
 * Encodes a certificate request in DER. The version, name, public key and wanted extension go into
 * a buffer of their own, whose bytes the key then signs and writes to the output together with the
 * signature. The lambdas nest as the structure does. There must be at least one domain, as the
 * first gives the common name.
 */
#include "acme/csr.h"

#include "zrt/x509/oid.h"

namespace zrt::acme {
namespace {

using namespace x509;

constexpr Oid kCommonName{2, 5, 4, 3};
constexpr Oid kExtensionRequest{1, 2, 840, 113549, 1, 9, 14};

void writeAltNameExtension(DerWriter& out, Domains domains) {
  auto writeNames = [&] {
    for (zstrview domain : domains) out.value(primitive(X509_NAME_DNS), bytesView(asText(domain)));
  };
  out.sequence([&] {
    // An extension's value is an OCTET STRING that holds DER of its own, here the list of names.
    out.value(kOid, oid::kSubjectAltName).nest(kOctetString, [&] { out.sequence(writeNames); });
  });
}

// The shape of an attribute of a name and of a request, but for the SET around the latter's value.
void writeTyped(DerWriter& out, const Oid& type, auto writeValue) {
  out.sequence([&] {
    out.value(kOid, type);
    writeValue();
  });
}

}  // namespace

void writeName(DerWriter& out, std::string_view commonName) {
  auto writeText = [&] { out.value(universal(ZASN1_UTF8_STRING), bytesView(commonName)); };
  out.sequence([&] { out.nest(kSet, [&] { writeTyped(out, kCommonName, writeText); }); });
}

bool writeCsr(DerWriter& out, const zacmecertkey& key, Domains domains) {
  DerWriter info;
  auto writeExtensions = [&] {
    info.nest(kSet, [&] { info.sequence([&] { writeAltNameExtension(info, domains); }); });
  };
  info.sequence([&] {
    // The number 0 stands for version 1 of PKCS#10.
    writeName(info.integer(0), asText(domains[0]));
    key.writePublicHalf(info);
    info.nest(constructed(0), [&] { writeTyped(info, kExtensionRequest, writeExtensions); });
  });
  return info.ok() && key.writeSigned(out, info.bytes());
}

}  // namespace zrt::acme
