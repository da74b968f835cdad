// Lists of subprotocols. A request may hold thousands of names, so nothing here compares each with
// each.
#pragma once

#include "zrt/core/vector.h"
#include "zrt/core/view.h"

namespace zrt::websocket {

// Finds a name that occurs twice in one list or several.
class ProtocolNames {
 public:
  // False for bad syntax, and with an error when memory is short.
  [[nodiscard]] bool add(std::string_view list);
  bool hasRepeat();

 private:
  bool addName(std::string_view name);

  std::string_view few_[16];  // So that an ordinary list allocates nothing.
  size_t count_ = 0;
  Vector<std::string_view> many_;
};

// Both take lists that are valid.
bool hasProtocol(std::string_view list, std::string_view name);
std::string_view selectProtocol(std::string_view clients, std::string_view servers);

}  // namespace zrt::websocket
