// What a TLS client does with a server's certificates, beside OpenSSL's X509_verify_cert: parse a
// leaf and an intermediate, find their path to a root in the whole system store, match the host.
#include "zrt/x509.h"

// After ours, since they define some of the same names as macros.
#include <openssl/x509v3.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "measure.h"

namespace {

// Times the certificate checks of a TLS client in zrt and in OpenSSL. For each kind of key, chain
// issues a root, an intermediate and a leaf, adds the root to both system stores and lets compare
// run ours and theirs in turn. Both start from DER bytes on every call, so parsing counts, and
// both must accept the chain or the run aborts. A last row times loading the system store.
constexpr std::string_view kHost = "www.example.test";

// The key and certificate serve to issue the next one down, and der is what a server would send.
struct Issued {
  EVP_PKEY* key;
  X509* cert;
  std::string der;
};

// Without an issuer the certificate names itself as issuer and is signed with its own key, which
// makes it a root.
Issued issue(cstr name, EVP_PKEY* key, const Issued* issuer, bool isAuthority) {
  X509* cert = X509_new();
  X509_set_version(cert, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(cert), 1);
  // Valid from a minute ago for an hour ahead, so the chain has to be measured soon after it is
  // issued.
  X509_gmtime_adj(X509_getm_notBefore(cert), -60);
  X509_gmtime_adj(X509_getm_notAfter(cert), 3600);
  for (auto [field, text] : {std::pair("C", "US"), {"O", "Example Trust"}, {"CN", name}}) {
    X509_NAME_add_entry_by_txt(X509_get_subject_name(cert), field, MBSTRING_ASC, cbytes(text), -1,
                               -1, 0);
  }
  X509_set_issuer_name(cert, X509_get_subject_name(issuer ? issuer->cert : cert));
  X509_set_pubkey(cert, key);
  X509V3_CTX context{};
  X509V3_set_ctx(&context, issuer ? issuer->cert : cert, cert, nullptr, nullptr, 0);
  auto extend = [&](cstr type, cstr value) {
    X509_add_ext(cert, X509V3_EXT_conf(nullptr, &context, type, value), -1);
  };
  extend("basicConstraints", isAuthority ? "critical,CA:TRUE" : "CA:FALSE");
  extend("keyUsage", isAuthority ? "critical,keyCertSign" : "critical,digitalSignature");
  // The hash is taken from the public key, which therefore has to be set already. The authority's
  // identifier is copied from the issuer's, and as a root is its own issuer, this line must come
  // before the next.
  extend("subjectKeyIdentifier", "hash");
  extend("authorityKeyIdentifier", "keyid:always");
  // kHost is matched by the wildcard and not by the plain name.
  if (!isAuthority) extend("subjectAltName", "DNS:example.test,DNS:*.example.test");
  // Comes last, as the signature covers everything set above.
  X509_sign(cert, issuer ? issuer->key : key, EVP_sha256());
  uint8* der = nullptr;
  int size = i2d_X509(cert, &der);
  return {key, cert, {der, der + size}};
}

bool ours(const zx509store* store, const std::string& leafDer, const std::string& middleDer) {
  zx509cert leaf, middle;
  const zx509cert *issuers[] = {&middle}, *path[2];
  zx509pathsource source;
  zx509pathconfig config;
  zx509pathresult result;
  zrtX509PathConfigInit(&config);
  // The order matters: both certificates are parsed before the path is built from them, and the
  // first failure ends the check.
  return zrtX509Parse(leafDer.data(), leafDer.size(), &leaf) &&
         zrtX509Parse(middleDer.data(), middleDer.size(), &middle) &&
         zrtX509StoreSource(store, issuers, 1, &source) &&
         zrtX509PathBuild(&leaf, &source, &config, path, 2, &result) &&
         zrtX509MatchHost(&leaf, {kHost.data(), kHost.size()}, nullptr) == X509_VALUE;
}

bool theirs(X509_STORE* store, const std::string& leafDer, const std::string& middleDer) {
  STACK_OF(X509)* sent = sk_X509_new_null();
  for (const std::string* der : {&leafDer, &middleDer}) {
    // d2i_X509 moves the pointer it is given past the certificate, so it gets a copy.
    cbytes data = cbytes(der->data());
    sk_X509_push(sent, d2i_X509(nullptr, &data, der->size()));
  }
  X509_STORE_CTX* context = X509_STORE_CTX_new();
  // The first certificate is the one to verify, and the whole list serves as untrusted candidates
  // for the path.
  X509_STORE_CTX_init(context, store, sk_X509_value(sent, 0), sent);
  // Makes X509_verify_cert check the host name as well, as ours does with zrtX509MatchHost.
  X509_VERIFY_PARAM_set1_host(X509_STORE_CTX_get0_param(context), kHost.data(), kHost.size());
  bool valid = X509_verify_cert(context) == 1;
  // The context only borrows the certificates, so it is freed before them.
  X509_STORE_CTX_free(context);
  sk_X509_pop_free(sent, X509_free);
  return valid;
}

void compare(cstr name, auto ourWork, auto theirWork) {
  auto microseconds = [](auto work) {
    return 1e6 * bench::bestSeconds(
                     [&] {
                       if (!work()) std::abort();
                     },
                     3);
  };
  // The sides alternate for 30 rounds and each keeps its lowest time, so that passing noise drops
  // out.
  double our = 1e9, their = 1e9;
  for (int round = 0; round < 30; round++) {
    our = std::min(our, microseconds(ourWork));
    their = std::min(their, microseconds(theirWork));
  }
  std::printf("%-20s %10.1f %10.1f %8.2f\n", name, our, their, their / our);
}

X509_STORE* theirSystemStore() {
  X509_STORE* store = X509_STORE_new();
  X509_STORE_load_file(store, "/etc/ssl/certs/ca-certificates.crt");
  return store;
}

// Our store is searched in order, and the root is its last anchor.
void chain(cstr name, auto newKey) {
  // newKey runs once for each certificate, so no two share a key.
  Issued root = issue("Root", newKey(), nullptr, true);
  Issued middle = issue("Intermediate", newKey(), &root, true);
  Issued leaf = issue("example.test", newKey(), &middle, false);
  zx509store* ourStore = zrtX509StoreSystem();
  zrtX509StoreAdd(ourStore, root.der.data(), root.der.size());
  X509_STORE* theirStore = theirSystemStore();
  X509_STORE_add_cert(theirStore, root.cert);
  compare(
      name, [&] { return ours(ourStore, leaf.der, middle.der); },
      [&] { return theirs(theirStore, leaf.der, middle.der); });
}

}  // namespace

int main() {
  std::printf("%-20s %10s %10s %8s\n", "microseconds", "ours", "OpenSSL", "speed");
  chain("chain, RSA-2048", [] { return EVP_RSA_gen(2048); });
  chain("chain, P-256", [] { return EVP_EC_gen("P-256"); });
  chain("chain, P-384", [] { return EVP_EC_gen("P-384"); });
  // Freeing a store returns nothing, so the comma supplies the true that compare expects from its
  // work.
  compare(
      "loading the roots", [] { return zrtX509StoreFree(zrtX509StoreSystem()), true; },
      [] { return X509_STORE_free(theirSystemStore()), true; });
}
