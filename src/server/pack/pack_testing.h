// Builds app packs for tests, which may spoil the entries before they are written.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "server/pack/writer.h"
#include "zrt/core/view.h"

namespace cvn::test {

class PackBuilder {
 public:
  // Add them in the order of their names.
  PackBuilder& add(std::string name, std::string_view content) {
    entries.push_back({names_.emplace_back(name)});
    storeEntry(data_.get(), zrt::bytesView(content), &entries.back().fields);
    return *this;
  }

  std::string appendTo(std::string program) const {
    zrt::file::FilePtr file = createScratchFile();
    zrtWriteFull(file.get(), program.data(), program.size(), nullptr);
    appendPack(file.get(), data_.get(), entries);
    uint64 size;
    zrtFileSize(file.get(), &size);
    program.resize(size);
    zrtReadAtFull(file.get(), 0, program.data(), size, nullptr);
    return program;
  }

  std::vector<Pack::Entry> entries;

 private:
  std::deque<std::string> names_;
  zrt::file::FilePtr data_ = createScratchFile();
};

}  // namespace cvn::test
