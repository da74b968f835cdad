// A file of the deployment whose content is wiped at the end.
#pragma once

#include "server/pack/app_files.h"
#include "zrt/core/view.h"

namespace cvn {

struct SecretFile : AppFile {
  explicit SecretFile(cstr path) : AppFile(readAppFile(path)) {}
  ~SecretFile() {
    if (owner) zrtSecureZero(owner.get(), content.Size);
  }
  std::string_view text() const { return zrt::asText(content); }
};

}  // namespace cvn
