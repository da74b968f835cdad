// The store's files. Of a certificate's three the chain is written last: it is what says that no
// renewal is due, so a save that is interrupted is simply done again.
#include "acme/store.h"

#include <cstring>

#include "acme/dns/signing.h"
#include "acme/leaf.h"
#include "zrt/core/concat.h"
#include "zrt/file/draft.h"
#include "zrt/random.h"

namespace zrt::acme {
namespace {

constexpr ErrorCode kArgument{"zrt.acme.store", ZACME_STORE_ERROR_ARGUMENT};
constexpr ErrorCode kIo{"zrt.acme.store", ZACME_STORE_ERROR_IO};
constexpr ErrorCode kNotFound{"zrt.acme.store", ZACME_STORE_ERROR_NOT_FOUND};

// The first 16 hex digits of the digest, which is 64 bits.
constexpr size_t kAccountDigits = 16;
constexpr std::string_view kMetaPrefix = "directory=";

struct File {
  cstr name;
  cstr role;  // For messages.
  uint32 mode;
};

// Whatever holds a private key gets the private mode; the chain and the note of its origin may be
// shared.
constexpr File kAccount{"account.pem", "account", file::kPrivateFileMode};
constexpr File kKey{"key.pem", "key", file::kPrivateFileMode};
constexpr File kMeta{"meta.txt", "meta", file::kSharedFileMode};
constexpr File kChain{"fullchain.pem", "chain", file::kSharedFileMode};

// The domain becomes the name of a folder, and must lead nowhere else.
bool isPlainName(cstr domain) {
  std::string_view name = domain ? domain : "";
  // Takes the character as unsigned. As a signed one, a UTF-8 byte such as 0xC3 would be negative,
  // fall below the space and be refused.
  auto special = [](uint8 c) { return c == '/' || c == '\\' || c < ' ' || c == 0x7F; };
  return !name.empty() && name != "." && name != ".." &&
         std::none_of(name.begin(), name.end(), special);
}

class Folder {
 public:
  static Folder ofAccount(cstr root, cstr directoryUrl) {
    // A URL has slashes and can't name a folder itself. Its digest can, and gives each directory
    // an account of its own under the same root.
    ShortText digest = sha256Hex(directoryUrl);
    return Folder(concat({root, "/accounts/", {digest.data, kAccountDigits}}));
  }
  static Folder ofDomain(cstr root, cstr domain) {
    return Folder(concat({root, "/certs/", domain}));
  }

  // For all the files of a certificate.
  bool hasRoom() const {
    // Tries the real thing: a draft as large as 16 KiB is written and flushed beside the chain's
    // path, while the chain itself is left alone.
    uint8 content[16384];  // Random, as some file systems keep zeros for free.
    if (!create() || !zrtSecureRandom(content, sizeof content)) return false;
    Owned<char> path = pathOf(kChain);
    if (!path) return false;
    // Drafts that an interrupted write left behind go first, as they take up room themselves.
    file::removeWriteDrafts(path_.get());
    file::Draft draft(path.get(), file::kWritePrefix, file::kPrivateFileMode);
    return (draft.file() && zrtWriteFull(draft.file(), content, sizeof content, nullptr) &&
            zrtFlush(draft.file())) ||
           kIo.wrapAs(ZERR_IO, "acme store has no room for a certificate");
  }

  bool save(const File& file, std::string_view content) const {
    if (!create()) return false;
    Owned<char> path = pathOf(file);
    // The file is replaced as a whole, so a reader doesn't meet half of it. A null path, from lack
    // of memory, ends in the same error.
    if (path && file::writeFileAtomic(path.get(), bytesView(content), file.mode)) return true;
    return kIo.wrapAs(ZERR_IO, "acme store write %s failed", file.role);
  }

  // A file that is there but can't be read keeps its own error, or it would be replaced.
  char* load(const File& file, cstr whenMissing) const {
    Owned<char> path = pathOf(file);
    if (!path) return nullptr;
    // The buffer passes to the caller, who has to free it.
    if (bytes content = zrtFileReadAll(path.get(), nullptr))
      return reinterpret_cast<char*>(content);
    if (zrtErrorKind(zrtGetError()) != ZERR_NOT_FOUND) return nullptr;
    return kNotFound.wrapAs(ZERR_NOT_FOUND, "%s", whenMissing);
  }

 private:
  explicit Folder(Owned<char> path) : path_(std::move(path)) {}

  bool create() const {
    if (!path_) return false;
    if (zrtDirCreateAllMode(path_.get(), file::kPrivateDirectoryMode)) return true;
    // Wrapped twice: the inner message names the path, the outer one says which operation failed.
    kIo.wrapAs(ZERR_IO, "can't make %s", path_.get());
    return kIo.wrapAs(ZERR_IO, "acme store mkdir failed");
  }

  Owned<char> pathOf(const File& file) const {
    // A folder without a path yields none for its files either, so running out of memory in the
    // factories shows up at first use.
    return path_ ? concat({path_.get(), "/", file.name}) : nullptr;
  }

  Owned<char> path_;  // Null without memory.
};

void closeQuietly(zdir* directory) {
  IsolateError quiet;
  zrtDirClose(directory);
}

}  // namespace

// Gives out the stored grant only if it came from this CA, isn't due for renewal, and fits its key
// and all the domains. Any doubt means false, which has `obtain()` order a new one.
bool loadGood(cstr root, cstr domain, Domains domains, int32 days, std::string_view directoryUrl,
              zacmeissuegrant& grant) {
  IsolateError quiet;
  Owned<char> origin(zrtAcmeStoreLoadCertCa(root, domain));
  // A certificate with no recorded origin is accepted; only one recorded for another directory is
  // turned down.
  if ((origin && origin.get() != directoryUrl) || !zrtAcmeStoreLoadGrant(root, domain, &grant)) {
    return false;
  }
  Leaf leaf;
  if (leaf.read(grant.sFullchainPem) && !leaf.endsWithin(days) &&
      serves(grant.sFullchainPem, grant.sKeyPem, domains)) {
    return true;
  }
  // The grant was filled in before it was judged, so it has to be released again when it won't do.
  zrtAcmeGrantUnit(&grant);
  return false;
}

bool hasRoom(cstr root, cstr domain) {
  return isPlainName(domain) ? Folder::ofDomain(root, domain).hasRoom()
                             : kArgument.refuse("acme store requires a domain that names a folder");
}

}  // namespace zrt::acme

using namespace zrt;
using namespace zrt::acme;

bool zrtAcmeStoreSaveAccount(cstr root, cstr directoryUrl, cstr pem) {
  if (!hasText(root) || !directoryUrl || !pem) {
    return kArgument.refuse("acme store save account requires root, url and pem");
  }
  // The folder depends on the URL's exact spelling, so loading needs the same text: a trailing
  // slash more or less leads to another account.
  return Folder::ofAccount(root, directoryUrl).save(kAccount, pem);
}

str zrtAcmeStoreLoadAccount(cstr root, cstr directoryUrl) {
  if (!hasText(root) || !directoryUrl) {
    return kArgument.refuse("acme store load account requires root and url");
  }
  return Folder::ofAccount(root, directoryUrl).load(kAccount, "acme store account not found");
}

bool zrtAcmeStoreSaveCert(cstr root, cstr domain, cstr chainPem, cstr directoryUrl) {
  if (!hasText(root) || !isPlainName(domain) || !chainPem) {
    return kArgument.refuse("acme store save cert requires root, domain and chain");
  }
  Folder folder = Folder::ofDomain(root, domain);
  // Without a URL the line is just the prefix, which `zrtAcmeStoreLoadCertCa()` reads as no
  // origin.
  Owned<char> meta = concat({kMetaPrefix, directoryUrl ? directoryUrl : "", "\n"});
  // The origin goes first, so a new chain never stands beside the old one's note.
  return meta && folder.save(kMeta, meta.get()) && folder.save(kChain, chainPem);
}

bool zrtAcmeStoreSaveGrant(cstr root, cstr domain, const zacmeissuegrant* grant,
                           cstr directoryUrl) {
  if (!hasText(root) || !isPlainName(domain) || !grant || !grant->sFullchainPem ||
      !grant->sKeyPem) {
    return kArgument.refuse("acme store save grant requires root, domain, chain and key");
  }
  // The key goes before the chain. If the work stops between them, the new key lies beside the old
  // chain, `serves()` finds that they don't match, and the certificate is ordered again.
  return Folder::ofDomain(root, domain).save(kKey, grant->sKeyPem) &&
         zrtAcmeStoreSaveCert(root, domain, grant->sFullchainPem, directoryUrl);
}

str zrtAcmeStoreLoadCert(cstr root, cstr domain) {
  if (!hasText(root) || !isPlainName(domain)) {
    return kArgument.refuse("acme store load cert requires root and domain");
  }
  return Folder::ofDomain(root, domain).load(kChain, "acme store cert not found");
}

bool zrtAcmeStoreLoadGrant(cstr root, cstr domain, zacmeissuegrant* grant) {
  if (grant) *grant = {};
  if (!hasText(root) || !isPlainName(domain) || !grant) {
    return kArgument.refuse("acme store load grant requires root, domain and output");
  }
  Owned<char> chain(zrtAcmeStoreLoadCert(root, domain));
  // The chain is loaded first, so its error is the one reported when both files are missing.
  str key = chain ? Folder::ofDomain(root, domain).load(kKey, "acme store key not found") : nullptr;
  // Both texts change hands at once. Without a key the grant stays empty, and the chain is freed
  // with its owner.
  if (key) *grant = {chain.release(), key};
  return key != nullptr;
}

str zrtAcmeStoreLoadCertCa(cstr root, cstr domain) {
  if (!hasText(root) || !isPlainName(domain)) return nullptr;
  IsolateError quiet;
  Owned<char> meta(Folder::ofDomain(root, domain).load(kMeta, ""));
  std::string_view line = meta ? meta.get() : "";
  // Cuts line ends only. For a text of nothing else the search gives `npos`, and adding 1 wraps it
  // to 0, which leaves an empty line.
  line = line.substr(0, line.find_last_not_of("\r\n") + 1);
  // A bare prefix counts as no origin, just like a missing file.
  if (!line.starts_with(kMetaPrefix) || line == kMetaPrefix) return nullptr;
  return concat({line.substr(kMetaPrefix.size())}).release();
}

bool zrtAcmeStoreListDomains(cstr root, char domains[][256], size_t capacity, size_t* count) {
  if (!hasText(root) || !domains || !capacity || !count) {
    return kArgument.refuse("acme store list requires root, output and capacity");
  }
  *count = 0;
  Owned<char> path = concat({root, "/certs"});
  Handle<zdir, closeQuietly> directory(path ? zrtDirOpen(path.get(), 0) : nullptr);
  if (!directory) return kNotFound.wrapAs(ZERR_NOT_FOUND, "acme store certs dir not found");
  zdirentry entry;
  for (zdirnext next; (next = zrtDirNext(directory.get(), &entry)) != ZDIR_NEXT_END;) {
    if (next == ZDIR_NEXT_ERROR) return kIo.wrapAs(ZERR_IO, "acme store list iterate failed");
    // An entry has to fit in 256 bytes with its terminator, so names of 255 bytes are listed and
    // longer ones passed over.
    if (entry.Name.Size >= sizeof *domains) continue;
    // Fails only when there is another name to store: exactly `capacity` names are a success. The
    // names found so far and their count stay in place.
    if (*count == capacity) return kArgument.fail(ZERR_RANGE, "acme store list capacity exhausted");
    // The extra byte is the terminator that follows the name.
    std::memcpy(domains[(*count)++], entry.Name.Data, entry.Name.Size + 1);
  }
  return true;
}

bool zrtAcmeStoreNeedRenew(cstr root, cstr domain, int32 days, bool* need) {
  if (!hasText(root) || !isPlainName(domain) || days < 0 || !need) {
    return kArgument.refuse("acme store need renew requires root, domain and days");
  }
  *need = true;
  FreshError fresh;
  Owned<char> chain(zrtAcmeStoreLoadCert(root, domain));
  // No chain at all is a success with `need` still true, as a first certificate is due. Other read
  // errors fail.
  if (!chain) return forgive(ZERR_NOT_FOUND);
  Leaf leaf;
  // A chain that can't be parsed is an error rather than a verdict, though `need` remains true for
  // it.
  if (!leaf.read(chain.get())) return false;
  *need = leaf.endsWithin(days);
  return true;
}
