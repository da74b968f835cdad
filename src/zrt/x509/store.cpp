/*
 * Collects trusted root certificates from DER, PEM text, files and the system's bundle, and hands
 * them out by index or as the source of a certification path. Every import ends in insert, which
 * keeps the two arrays of the store in step, so that one index fits both. Imports of text, of
 * files and of system roots into an existing store run inside allOrNothing, which cuts the store
 * back to its old length on failure. Certificates already present are skipped and count as
 * success. Each layer wraps the error of the one below, so a failure tells the whole path.
 */
#include "zrt/x509/store.h"

#include <cstring>

#include "zrt/core/concat.h"
#include "zrt/core/record.h"
#include "zrt/environment.h"
#include "zrt/file.h"
#include "zrt/pem.h"
#include "zrt/x509/der_call.h"

namespace zrt::x509 {
namespace {

constexpr Call kAdd{kErrors, X509_ERROR_TRUST_STORE, "x509-store-add"};
constexpr Call kAddPem{kErrors, X509_ERROR_TRUST_STORE, "x509-store-add-pem"};
constexpr Call kAddFile{kErrors, X509_ERROR_TRUST_STORE_FILE, "x509-store-add-file"};
constexpr Call kAddSystem{kErrors, X509_ERROR_TRUST_STORE_SYSTEM, "x509-store-add-system"};

// Debian's, Red Hat's and Alpine's.
constexpr cstr kBundles[] = {"/etc/ssl/certs/ca-certificates.crt",
                             "/etc/pki/tls/certs/ca-bundle.crt", "/etc/ssl/cert.pem"};

// Compares the whole encoding with each entry in turn, so two certificates with the same name or
// key but different bytes are both kept.
bool has(const zx509store& store, zbytesview der) {
  return std::ranges::any_of(store.entries,
                             [&](const auto& entry) { return sameBytes(entry.cert.Raw, der); });
}

// Takes over the bytes, which must come from the heap: the parsed certificate and the anchor point
// into them, and moving the owner leaves them where they are.
bool insert(zx509store& store, Owned<uint8> der, size_t size, const Call& call) {
  auto wrap = [&](cstr message) { return call.wrap(message, ZERR_PROTOCOL); };
  zx509cert cert;
  zx509anchor anchor;
  if (!zrtX509Parse(der.get(), size, &cert)) return wrap("trust anchor certificate parsing failed");
  if (!zrtX509Anchor(&cert, &anchor)) return wrap("trust anchor extraction failed");
  size_t count = store.entries.size() + 1;
  // Room is made in both arrays before either grows. Were memory to run out between the two
  // pushes, the indexes would no longer match.
  if (!store.entries.reserve(count) || !store.anchors.reserve(count)) {
    return wrap("trust store growth failed");
  }
  store.entries.pushReserved({std::move(der), cert});
  store.anchors.pushReserved(anchor);
  return true;
}

// True also for a duplicate, whose decoded copy is freed on return.
bool insertBlock(zx509store& store, const zpemblock& block) {
  size_t size;
  Owned<uint8> der(zrtPemDecodeNew(&block, &size));
  if (!der) return kAddPem.wrap("PEM certificate decoding failed", ZERR_PROTOCOL);
  return has(store, {der.get(), size}) || insert(store, std::move(der), size, kAddPem);
}

// Some editors begin a file with it, and a PEM block must begin its line.
std::string_view withoutByteOrderMark(std::string_view text) {
  constexpr std::string_view kMark = "\xEF\xBB\xBF";
  return text.substr(text.starts_with(kMark) ? kMark.size() : 0);
}

bool forEachCertificate(std::string_view text, auto visit) {
  zpemcursor cursor{strView(withoutByteOrderMark(text)), 0};
  zpemblock block;
  // The loop ends at the reader's zero result, which means the end of the text. An error isn't
  // zero and is handled inside.
  while (zpemresult result = zrtPemRead(&cursor, &block)) {
    if (result == ZPEM_ERROR) {
      return kAddPem.wrap("PEM trust store parsing failed", ZERR_PROTOCOL);
    }
    // Blocks with other labels, such as keys or CRLs, are passed over. A visitor that returns
    // false ends the walk, and is expected to have set the error.
    if (asText(block.Label) == "CERTIFICATE" && !visit(block)) return false;
  }
  return true;
}

bool importPem(zx509store& store, std::string_view text) {
  bool any = false;
  // Overwriting `any` is enough, because the first failure ends the walk. Known certificates
  // count, so importing the same text twice succeeds and adds nothing.
  return forEachCertificate(
             text, [&](const zpemblock& block) { return any = insertBlock(store, block); }) &&
         (any || kAddPem.fail(ZERR_NOT_FOUND, "PEM text contains no CERTIFICATE block"));
}

// A certificate in DER starts with the tag of a SEQUENCE, and could hold any text.
bool isPem(std::string_view content) {
  // Reads the first byte unchecked, so the content must not be empty; importFile sees to that.
  return content[0] != 0x30 && (withoutByteOrderMark(content).starts_with("-----BEGIN ") ||
                                content.find("\n-----BEGIN ") != content.npos ||
                                content.find("\r-----BEGIN ") != content.npos);
}

bool importFile(zx509store& store, cstr path) {
  size_t size;
  Owned<uint8> data(zrtFileReadAll(path, &size));
  if (!data) return kAddFile.wrap("trust store file reading failed", ZERR_IO);
  if (size == 0) return kAddFile.fail(ZERR_PROTOCOL, "trust store file is empty");
  std::string_view content = asText(zbytesview{data.get(), size});
  // X509_DONE passes as success here: a DER file whose certificate is already in the store is no
  // error.
  return (isPem(content) ? importPem(store, content)
                         : zrtX509StoreAdd(&store, data.get(), size) != X509_ERROR) ||
         kAddFile.wrap("trust store file import failed", ZERR_PROTOCOL);
}

// One odd root must not cost a machine all the others.
bool importRoots(zx509store& store, std::string_view text) {
  bool any = false;
  auto tryRoot = [&](const zpemblock& block) {
    FreshError fresh;
    any |= insertBlock(store, block);
    // Lack of memory is not the fault of one root. Skipping it like a bad one would leave a store
    // that silently lacks roots.
    if (zrtErrorIs(zrtGetError(), ZERR_MEMORY)) return false;
    // The error of a skipped root is dropped, so that a successful import leaves none behind.
    zrtClearError();
    return true;
  };
  // Only roots that can't be decoded or parsed are forgiven. Broken PEM structure still ends the
  // import, since the reader can't go on from there.
  if (!forEachCertificate(text, tryRoot)) {
    return kAddSystem.wrap("system root certificate import failed", ZERR_IO);
  }
  return any || kAddSystem.fail(ZERR_NOT_FOUND, "system root store contains no certificates");
}

cstr systemBundle() {
  auto* found = std::ranges::find_if(kBundles, zrtFileExists);
  // If no bundle exists, the first path is still returned, so that reading it fails and the
  // message can name a file.
  return found != std::end(kBundles) ? *found : kBundles[0];
}

Failed failToRead(cstr path) {
  // Must look at the error before concat runs, which may set one of its own.
  bool isThere = zrtErrorKind(zrtGetError()) != ZERR_NOT_FOUND;
  Owned<char> message = concat({isThere ? "system root store reading failed: "
                                        : "the system has no root certificates: no file ",
                                path});
  if (!message) return {};
  return wrap({ZERR_IO, kAddSystem.code, zrtErrorSystemCode(zrtGetError()), kErrors.name,
               kAddSystem.operation, message.get()});
}

bool importSystem(zx509store& store) {
  str setting;
  // False means that the lookup itself failed. A variable that isn't set gives a null `setting`
  // instead.
  if (!zrtEnvLookup("SSL_CERT_FILE", &setting)) return false;
  // Frees the string at the end of the function, so that `path` stays valid for failToRead as
  // well.
  Owned<char> chosen(setting);
  // An empty variable counts as unset. One that names a file replaces the system's bundles
  // entirely, even if the file doesn't exist.
  cstr path = setting && *setting ? setting : systemBundle();
  size_t size;
  Owned<uint8> data(zrtFileReadAll(path, &size));
  return data ? importRoots(store, asText(zbytesview{data.get(), size})) : failToRead(path);
}

// Works because imports only append. If a file adds two roots to a store of three and then fails,
// both arrays go back from five to three. `added` is set only on success, and leaves out
// duplicates.
bool allOrNothing(zx509store& store, size_t* added, auto import) {
  size_t before = store.entries.size();
  if (import()) {
    setOptional(added, store.entries.size() - before);
    return true;
  }
  store.entries.truncate(before);
  store.anchors.truncate(before);
  return false;
}

bool checkIndex(const zx509store* store, size_t index) {
  if (!store) return refuse();
  return index < store->entries.size() || fail(ZERR_RANGE);
}

}  // namespace
}  // namespace zrt::x509

using namespace zrt;
using namespace zrt::x509;

zx509store* zrtX509StoreCreate() { return new (onHeap()) zx509store; }

// Needs no rollback: a store whose import failed is freed whole by its handle.
zx509store* zrtX509StoreSystem() {
  StorePtr store(zrtX509StoreCreate());
  return store && importSystem(*store) ? store.release() : nullptr;
}

void zrtX509StoreFree(zx509store* store) { destroy(store); }

// Copies the bytes, so the caller may free its own afterwards. The search for a duplicate comes
// first and saves that copy.
zx509result zrtX509StoreAdd(zx509store* store, const void* data, size_t size) {
  zbytesview der{static_cast<cbytes>(data), size};
  if (!store || !hasBytes(der)) return refuse();
  if (has(*store, der)) return X509_DONE;
  Owned<uint8> copy(static_cast<bytes>(zrtMalloc(size)));
  if (!copy) return kAdd.wrap("trust anchor DER copy failed").as(X509_ERROR);
  std::memcpy(copy.get(), data, size);
  return valueOrError(insert(*store, std::move(copy), size, kAdd));
}

bool zrtX509StoreAddPem(zx509store* store, cstr text, size_t size, size_t* added) {
  if (!store || !zrtMemRangeValid(text, size)) return refuse();
  return allOrNothing(*store, added, [&] { return importPem(*store, {text, size}); });
}

bool zrtX509StoreAddFile(zx509store* store, cstr path, size_t* added) {
  if (!store || !path || !*path) return refuse();
  return allOrNothing(*store, added, [&] { return importFile(*store, path); });
}

bool zrtX509StoreAddSystem(zx509store* store, size_t* added) {
  if (!store) return refuse();
  return allOrNothing(*store, added, [&] { return importSystem(*store); });
}

size_t zrtX509StoreCount(const zx509store* store) {
  return store ? store->entries.size() : refuse().as(0);
}

// Points into the array itself, which may move when it grows. The pointer is good only until the
// next import or until the store is freed.
const zx509cert* zrtX509StoreCertificate(const zx509store* store, size_t index) {
  return checkIndex(store, index) ? &store->entries[index].cert : nullptr;
}

const zx509anchor* zrtX509StoreAnchor(const zx509store* store, size_t index) {
  return checkIndex(store, index) ? &store->anchors[index] : nullptr;
}

// The source borrows both arrays and copies neither. The issuers and the store must outlive it,
// and adding to the store may leave its anchor pointer stale.
bool zrtX509StoreSource(const zx509store* store, const zx509cert* const* issuers, size_t count,
                        zx509pathsource* source) {
  if (!store || !source || (!issuers && count != 0)) return refuse();
  // Refused here, where the cause is plain, because without an anchor no path could end.
  if (store->anchors.empty()) {
    return kErrors.fail(ZERR_STATE, X509_ERROR_TRUST_STORE, "x509-store-source",
                        "an empty trust store cannot terminate a certification path");
  }
  *source = {issuers, count, store->anchors.data(), store->anchors.size()};
  return true;
}
