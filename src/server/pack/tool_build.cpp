// Packing a site onto a copy of the running executable.
//
// Only regular files are packed, and they are read through a root, so nothing from outside the site
// gets in even if it changes meanwhile. What the reader would refuse is refused here, before any
// work: it would drop the whole pack without a word.
#include <cinttypes>

#include "platform/locations.h"
#include "server/pack/tool_internal.h"
#include "server/pack/writer.h"
#include "zrt/core/concat.h"
#include "zrt/core/view.h"

namespace cvn::tool {
namespace {

using namespace zrt;
using namespace pack;

constexpr size_t kProgressStep = 32;

// The executable without its pack.
struct Base {
  bool open() {
    constexpr cstr kSelf = platform::kRunningExecutable;
    if (!zrtPathExists(kSelf)) return complain("cannot locate self executable");
    Pack::Flaw flaw;
    Owned<Pack> previous = Pack::open(kSelf, &flaw);
    if (!previous && flaw != Pack::Flaw::kAbsent) return complain(flaw, platform::executablePath());
    if (!(file = file::openFile(kSelf, ZFILE_READ)) || !zrtFileSize(file.get(), &size)) {
      return complain("cannot read: %s", platform::executablePath());
    }
    if (previous) {
      std::puts("[pack] base already packed, stripping previous archive");
      size = previous->start();
    }
    return true;
  }

  file::FilePtr file;
  uint64 size;
};

class Site {
 public:
  Site(cstr directory, cstr output) : directory_(directory), root_(zrtRootOpen(directory)) {
    zrtPathStatEx(output, false, &output_, false);
  }

  bool checkConfiguration() const {
    zfileinfo info;
    return (zrtRootStat(root_.get(), "cvn.json", false, &info) && isPacked(info) &&
            file::FilePtr(zrtRootFileOpenRegular(root_.get(), "cvn.json", &info))) ||
           complain("site directory must contain cvn.json: %s", directory_);
  }

  // Finds the entries, as yet with nothing but their names.
  bool scan() {
    if (!scanDirectory("")) return false;
    while (!subdirectories_.empty()) {
      Owned<char> name = std::move(subdirectories_.back());
      subdirectories_.pop();
      if (!scanDirectory(name.get())) return false;
    }
    if (entries_.empty()) return complain("site directory is empty");
    if (entries_.size() > kMaxEntries || indexSize(entries_) > kMaxIndexSize) {
      return complain("too many files for one pack: %zu", entries_.size());
    }
    std::sort(entries_.begin(), entries_.end(), [](auto& a, auto& b) { return a.name < b.name; });
    return true;
  }

  bool storeIn(zfile* data) {
    size_t done = 0;
    for (Pack::Entry& entry : entries_) {
      cstr name = entry.name.data();
      size_t size;
      Owned<uint8> content = read(name, &size);
      if (!content) return complain("cannot read: %s/%s", directory_, name);
      if (!storeEntry(data, {content.get(), size}, &entry.fields)) {
        return complain("write data failed: %s", name);
      }
      std::string_view text = asText(zbytesview{content.get(), size});
      if (cstr remark = remarkOn(name, text)) {
        std::printf("\r[pack] warning: %s %s\n", name, remark);
      }
      if (entry.name == "cvn.json") remarkOnHosts(text, entries_);
      if (++done % kProgressStep == 0) {
        std::printf("\r[pack] %zu/%zu", done, entries_.size());
        std::fflush(stdout);
      }
    }
    std::printf("\r[pack] %zu/%zu compressed\n", done, done);
    return true;
  }

  std::span<const Pack::Entry> entries() const { return entries_; }

 private:
  // The output of an earlier run may lie in the site.
  bool isPacked(const zfileinfo& info) const {
    return info.Type == ZFILE_TYPE_FILE &&
           !(info.Device == output_.Device && info.Identity == output_.Identity);
  }

  bool scanDirectory(std::string_view prefix) {
    cstr separator = prefix.empty() ? "" : "/";
    Owned<char> path = concat({directory_, separator, prefix});
    if (!path) return complain("out of memory");
    Handle<zdir, zrtDirClose> listing(zrtDirOpen(path.get(), ZDIR_STAT));
    if (!listing) return complain("cannot open directory: %s", path.get());
    zdirentry found;
    while (zdirnext next = zrtDirNext(listing.get(), &found)) {
      if (next == ZDIR_NEXT_ERROR) return complain("cannot read: %s", path.get());
      std::string_view name = asText(found.Name);
      if (name == ".DS_Store" || name == "Thumbs.db") continue;
      if (!add(concat({prefix, separator, name}), found.Info)) return false;
    }
    return true;
  }

  bool add(Owned<char> name, const zfileinfo& info) {
    if (!name) return complain("out of memory");
    if (info.Type == ZFILE_TYPE_DIRECTORY) {
      return subdirectories_.push(std::move(name)) || complain("out of memory");
    }
    if (!isPacked(info)) return true;
    if (!isEntryName(name.get())) return complain("name not allowed in a pack: %s", name.get());
    if (info.Size > kMaxEntrySize) return complain("file larger than 1 GiB: %s", name.get());
    return (entries_.push({name.get()}) && names_.push(std::move(name))) ||
           complain("out of memory");
  }

  Owned<uint8> read(cstr name, size_t* size) const {
    zfileinfo info;
    file::FilePtr file(zrtRootFileOpenRegular(root_.get(), name, &info));
    return file ? file::readToEnd(file.get(), kMaxEntrySize, size) : nullptr;
  }

  cstr directory_;
  Handle<zroot, zrtRootClose> root_;
  zfileinfo output_{};
  Vector<Owned<char>> subdirectories_;  // Still to be scanned.
  Vector<Owned<char>> names_;           // What the entries' names point to.
  Vector<Pack::Entry> entries_;
};

}  // namespace

bool build(cstr directory, cstr output) {
  Site site(directory, output);
  Base base;
  if (!site.checkConfiguration() || !base.open() || !site.scan()) return false;
  size_t count = site.entries().size();
  std::printf("[pack] base %" PRIu64 " bytes + %zu files, compressing...\n", base.size, count);
  file::FilePtr data = createScratchFile();
  if (!data) return complain("cannot create temp file");
  if (!site.storeIn(data.get())) return false;

  Program program(output);
  if (!program.file()) return complain("cannot write: %s", output);
  if (!copyBytes(base.file.get(), base.size, program.file())) return complain("write base failed");
  if (cstr failure = appendPack(program.file(), data.get(), site.entries())) {
    return complain("%s", failure);
  }
  if (!program.publish()) return complain("close failed");

  Totals totals(site.entries());
  uint64 size = sizeof(Header) + totals.storedSize + indexSize(site.entries()) + sizeof(Trailer);
  std::printf("[pack] %s: %zu entries (lzma %zu, store %zu), archive %" PRIu64 " bytes\n", output,
              count, totals.compressed, totals.stored, size);
  return true;
}

}  // namespace cvn::tool
