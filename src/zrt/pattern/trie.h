// The two trees that compiling makes deterministic: that of all patterns' elements, and for one
// state that of its affixes' bytes.
#pragma once

#include "zrt/pattern/program.h"

namespace zrt::pattern {

struct Node {
  const Element* via = nullptr;
  Vector<uint32> children;
  uint32 ends = kNone, tail = kNone;  // Ranks, as in a State.
};

// Ranks the entries, and lays them into the trie, whose root is the first node.
[[nodiscard]] bool buildTrie(std::span<const Entry* const> entries, size_t maxNodes, Work work,
                             Vector<uint32>& patternOfRank, Vector<Node>& nodes);

// An affix is its prefix from the root, one step over any byte into a gap, and its suffix from
// there. A gap leads to itself.
class AffixTrie {
 public:
  struct Place {
    Vector<Step> steps;
    uint32 gap = kNone;
    Vector<uint32> nodes;  // Whose affixes end here.
  };

  [[nodiscard]] bool add(const Element& affix, uint32 node);
  const Place& operator[](size_t index) const { return places_[index]; }

 private:
  bool spell(std::string_view text, uint32& at);

  Vector<Place> places_;
};

}  // namespace zrt::pattern
