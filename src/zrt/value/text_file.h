// A text format's whole files. A failure of the file becomes the cause of the format's own.
#pragma once

#include "zrt/core/view.h"
#include "zrt/file.h"
#include "zrt/value/text_format.h"

namespace zrt::value {

// The format is a TextFormat or a LinesFormat.
template <class Config>
zvalue* readFile(const auto& format, cstr path, const Config* config, bool (*check)(const Config*),
                 zvalue* (*read)(zstrview, const Config*)) {
  if (!path) return fail(ZERR_ARGUMENT);
  if (!check(config)) return nullptr;
  size_t size;
  Owned<uint8> text(zrtFileReadAllLimit(path, config->MaxInputBytes, &size));
  if (!text) {
    return format.errors.wrap(format.io, "read_file", format.say("failed to read %s file"),
                              ZERR_IO);
  }
  return read({reinterpret_cast<cstr>(text.get()), size}, config);
}

// `stringify(size_t*)` makes the whole text first, so that its failure leaves the file alone.
bool writeFile(const auto& format, cstr path, auto stringify) {
  if (!path) return fail(ZERR_ARGUMENT);
  size_t size;
  Owned<char> text(stringify(&size));
  if (!text) return false;
  return zrtFileWriteAtomic(path, bytesView(std::string_view(text.get(), size))) ||
         format.errors.wrap(format.io, "write_file", format.say("failed to write %s file"),
                            ZERR_IO);
}

}  // namespace zrt::value
