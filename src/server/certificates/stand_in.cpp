#include "server/certificates/stand_in.h"

#include <cstring>

#include "acme/csr.h"
#include "server/certificates/groups.h"
#include "zrt/core/concat.h"
#include "zrt/core/lock.h"
#include "zrt/random.h"

namespace cvn::stand_in {
namespace {

using namespace zrt;

constexpr std::string_view kName = "Corvane stand-in, waiting for ACME";
constexpr std::string_view kLongAgo = "200101000000Z", kNever = "99991231235959Z";
constexpr int64 kVersion3 = 2;

struct File {
  Owned<char> path;
  tls::IdentityPtr standIn;  // Null once the file has given a real certificate.
};

constinit Mutex gMutex;
constinit const Config* gConfig GUARDED_BY(gMutex) = nullptr;
constinit bool gAnyNew GUARDED_BY(gMutex) = false;
constinit Vector<File> gFiles GUARDED_BY(gMutex);

bool writeCertificate(x509::DerWriter& out, const zacmecertkey& key) {
  using namespace x509;
  uint8 serial[16];  // Browsers refuse a second certificate with the same issuer and number.
  if (!zrtSecureRandom(serial, sizeof serial)) return false;
  DerWriter content;
  content.sequence([&] {
    content.nest(constructed(0), [&] { content.integer(kVersion3); });
    content.unsignedInteger(bytesView(serial));
    key.writeSignatureAlgorithm(content);
    acme::writeName(content, kName);
    content.sequence([&] {
      content.value(universal(ZASN1_UTC_TIME), bytesView(kLongAgo));
      content.value(universal(ZASN1_GENERALIZED_TIME), bytesView(kNever));
    });
    acme::writeName(content, kName);
    key.writePublicHalf(content);
  });
  return content.ok() && key.writeSigned(out, content.bytes());
}

tls::IdentityPtr make() {
  zacmecertkey key;
  x509::DerWriter certificate;
  if (!key.generate() || !writeCertificate(certificate, key)) return nullptr;
  common::SecretText pem = key.writePem();
  common::PemBlock block;
  if (!pem || !block.read(pem.get(), "PRIVATE KEY")) return nullptr;
  zbytesview chain = certificate.bytes();
  return tls::IdentityPtr(zrtTlsIdentityP256(&chain, 1, block.der()));
}

File* find(cstr path) REQUIRES(gMutex) {
  auto named = [&](const File& file) { return std::strcmp(file.path.get(), path) == 0; };
  File* found = std::ranges::find_if(gFiles, named);
  return found == gFiles.end() ? nullptr : found;
}

File* add(cstr path, tls::IdentityPtr standIn) REQUIRES(gMutex) {
  File file{concat({path}), std::move(standIn)};
  return file.path && gFiles.push(std::move(file)) ? &gFiles.back() : nullptr;
}

}  // namespace

void allow(const Config* config) {
  Lock lock(gMutex);
  gConfig = config;
  gAnyNew = false;
  gFiles = {};
}

bool anyNew() {
  Lock lock(gMutex);
  return std::exchange(gAnyNew, false);
}

void forgetUnless(bool (*isNamed)(cstr file)) {
  Lock lock(gMutex);
  auto isGone = [&](const File& file) { return file.standIn && !isNamed(file.path.get()); };
  gFiles.truncate(std::remove_if(gFiles.begin(), gFiles.end(), isGone) - gFiles.begin());
}

tls::IdentityPtr unless(tls::IdentityPtr loaded, const CVN_HostInfo& host, Problem& problem) {
  Lock lock(gMutex);
  if (!gConfig) return loaded;
  const AcmeSettings::Group* group = groupOf(gConfig->acme, host.TlsCert);
  if (!group) {
    if (!loaded) hintAtOutDir(*gConfig, host.TlsCert, problem);
    return loaded;
  }
  File* file = find(host.TlsCert);
  if (loaded) {
    if (file || (file = add(host.TlsCert, nullptr))) file->standIn.reset();
    return loaded;
  }
  if (!file) {
    tls::IdentityPtr made = make();
    if (!made || !(file = add(host.TlsCert, std::move(made)))) return nullptr;
    std::printf("[cvn] acme '%s': host '%s' starts with a self-signed stand-in (%s)\n", group->name,
                host.Name, problem.text());
    gAnyNew = true;
  } else if (file->standIn && hasCertificate(*group)) {
    std::printf("[cvn] acme '%s': host '%s' still has its self-signed stand-in, ", group->name,
                host.Name);
    std::printf("though fullchain.pem and key.pem are there: %s\n", problem.text());
  }
  return tls::IdentityPtr(file->standIn ? zrtTlsIdentityRetain(file->standIn.get()) : nullptr);
}

}  // namespace cvn::stand_in
