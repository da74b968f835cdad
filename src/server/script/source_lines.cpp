// The compiler notes them in the stabs format, which is also that of its object files, and keeps
// them as long as its state. Linking has made the addresses absolute, but they have only 32 bits.
#include "server/script/source_lines.h"

// libtcc's own function. The build gives it this name, and only the record's first members matter.
struct Section {
  unsigned long size;
  const unsigned char* data;
};
extern "C" Section* tcc_find_section(TCCState* compiler, const char* name);

namespace cvn {

struct SourceLines::Entry {
  enum : uint8_t { kFunction = 0x24, kLine = 0x44, kFile = 0x64, kIncluded = 0x84, kEnd = 0xe0 };

  uint32_t name;
  uint8_t type, other;
  uint16_t line;
  uint32_t value;  // For a line and an end, counted from the function's start.
};

void SourceLines::read(TCCState* compiler) {
  Section* entries = tcc_find_section(compiler, ".stab");
  entries_ = {reinterpret_cast<const Entry*>(entries->data), entries->size / sizeof(Entry)};
  names_ = reinterpret_cast<const char*>(tcc_find_section(compiler, ".stabstr")->data);
}

bool SourceLines::find(const void* instruction, zrt::platform::CodePlace* place) const {
  uint32_t wanted = reinterpret_cast<uintptr_t>(instruction), start = 0;
  const char* file = "";
  for (const Entry& entry : entries_) {
    const char* name = names_ + entry.name;
    switch (entry.type) {
      case Entry::kFile:
      case Entry::kIncluded:
        file = name;
        break;
      case Entry::kFunction:
        start = entry.value;
        *place = {file, entry.line, {name, std::string_view(name).find(':')}};
        break;
      case Entry::kLine:
        if (entry.value <= wanted - start) place->file = file, place->line = entry.line;
        break;
      case Entry::kEnd:  // Of the function or a block in it, after all the lines.
        if (wanted - start < entry.value) return true;
        break;
    }
  }
  return false;
}

}  // namespace cvn
