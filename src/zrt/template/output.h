// Where a render's text goes, and how a value becomes text.
#pragma once

#include "zrt/template/scope.h"

namespace zrt::templates {

class Output {
 public:
  // Without a procedure, `data` is a sound zstrbuf.
  Output(const Scope& scope, ztemplatewritefn procedure, ptr data)
      : scope_(scope), procedure_(procedure), data_(data), room_(scope.config.MaxOutputBytes) {}

  [[nodiscard]] bool write(const Node& node, string_view piece) {
    auto* buffer = static_cast<zstrbuf*>(data_);
    if (procedure_ || piece.size() >= std::min(room_, buffer->Capacity - buffer->Size)) {
      return writeSlowly(node, piece);
    }
    char* end = buffer->Data + buffer->Size;
    room_ -= piece.size();
    buffer->Size += piece.size();
    *std::copy(piece.begin(), piece.end(), end) = '\0';
    return true;
  }
  // As the node's sigil and format ask.
  [[nodiscard]] bool writeValue(const Node& node, const Operand& value);

 private:
  bool checkRoom(const Node& node, size_t size) const;
  bool writeSlowly(const Node& node, string_view piece);
  bool writeEscaped(const Node& node, string_view text);
  bool writeNumber(const Node& node, const Operand& number);
  bool writeTime(const Node& node, ztime time);
  bool writeFormatted(const Node& node, cstr operation, cstr complaint, auto format);

  const Scope& scope_;
  const ztemplatewritefn procedure_;
  const ptr data_;
  size_t room_;
};

}  // namespace zrt::templates
