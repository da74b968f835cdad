// RE2, and all that has to be done for it to behave as zrt/regex.h says. Nothing of it shows here.
// It allocates with the standard library, so engine.cpp alone is compiled with exceptions, and
// turns them into errors.
#pragma once

#include <span>
#include <string_view>

#include "zrt/core/vector.h"
#include "zrt/regex.h"

namespace zrt::regex {

enum class Anchor { kNone, kStart, kBoth };

class Program {
 public:
  Program() = default;
  Program(const Program&) = delete;
  ~Program();

  [[nodiscard]] bool compile(std::string_view pattern, uint32 flags);

  size_t captureCount() const { return names_.size(); }
  std::string_view captureName(size_t index) const { return names_[index]; }

  // Fills as many captures as it is given, with a null view for one that took no part. Each costs
  // time, so ask for no more than you need. The text's data is not null.
  zregexresult search(std::string_view text, size_t start, Anchor anchor,
                      std::span<zstrview> captures = {}) const;

 private:
  friend class Sieve;
  struct Compiled;

  Compiled* compiled_ = nullptr;
  Vector<std::string_view> names_;
  bool mayCutCharacters_ = false;  // \B also holds between the bytes of one character.
};

// Finds in one pass which of many programs match a whole text. It is a short cut that may give up.
class Sieve {
 public:
  Sieve() = default;
  Sieve(const Sieve&) = delete;
  ~Sieve();

  void build(std::span<const Program* const> programs);
  // Appends their indices in ascending order, to a vector with room for all. False to give up.
  [[nodiscard]] bool sift(std::string_view text, Vector<uint32>& hits) const;

 private:
  struct Compiled;

  Compiled* compiled_ = nullptr;
};

}  // namespace zrt::regex
