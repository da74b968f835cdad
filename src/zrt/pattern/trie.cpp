/*
 * Sorts the patterns into ranks and lays their elements into a trie, then notes at each node which
 * rank ends there or continues as a tail. Because equal beginnings are neighbours after the sort,
 * building needs to look only at a node's newest child. AffixTrie is a separate trie over bytes,
 * in which affixes share their common prefixes and suffixes. Both refer to nodes by index, since
 * the vectors holding them grow during the work.
 */
#include "zrt/pattern/trie.h"

#include <numeric>

namespace zrt::pattern {
namespace {

// Patterns that match the same texts stand by priority, and then as they came.
bool rank(std::span<const Entry* const> entries, Vector<uint32>& order) {
  if (!order.resize(entries.size())) return false;
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, [&](uint32 left, uint32 right) {
    const Entry &a = *entries[left], &b = *entries[right];
    auto byElements = std::lexicographical_compare_three_way(
        a.elements.begin(), a.elements.end(), b.elements.begin(), b.elements.end(), compare);
    if (byElements != 0) return byElements < 0;
    // The sides are swapped for the priority only, so a higher priority comes first and equal ones
    // keep their order of arrival. As no two entries compare equal, the result doesn't depend on
    // how the sort treats ties.
    return std::pair(b.priority, left) < std::pair(a.priority, right);
  });
  return true;
}

}  // namespace

bool buildTrie(std::span<const Entry* const> entries, size_t maxNodes, Work work,
               Vector<uint32>& patternOfRank, Vector<Node>& nodes) {
  struct Ending {
    uint32 rank, node;
    bool isTail;
  };
  Vector<Ending> endings;
  if (!rank(entries, patternOfRank) || !endings.resize(entries.size()) || !nodes.push({})) {
    return false;
  }
  // In the order of rank, an element either follows a node's newest child or needs a new one.
  for (uint32 rank = 0; rank < entries.size(); ++rank) {
    // Endings are stored by the entry's place in the input, not by rank. The node starts at zero,
    // the root.
    Ending& ending = endings[patternOfRank[rank]] = {rank};
    for (const Element& element : entries[patternOfRank[rank]]->elements) {
      // A tail gets no node of its own; it is noted at the node it starts from.
      if ((ending.isTail = element.kind == Kind::kTail)) break;
      Vector<uint32>& children = nodes[ending.node].children;
      if (children.empty() || compare(*nodes[children.back()].via, element) != 0) {
        // The root counts too, so a limit of 3 leaves room for two elements.
        if (nodes.size() == maxNodes) {
          return work.fail(ZPATTERN_ERROR_LIMIT, "logical pattern trie exceeds its state limit");
        }
        if (!children.push(nodes.size()) || !nodes.push({&element})) return false;
      }
      // Looked up afresh, because pushing a node may have moved the nodes and left `children`
      // dangling.
      ending.node = nodes[ending.node].children.back();
    }
  }
  // Goes by order of arrival, so that a conflict is reported for the later pattern.
  for (size_t i = 0; i < entries.size(); ++i) {
    uint32& best = endings[i].isTail ? nodes[endings[i].node].tail : nodes[endings[i].node].ends;
    if (best != kNone && entries[patternOfRank[best]]->priority == entries[i]->priority) {
      return work.on(i).fail(ZPATTERN_ERROR_CONFLICT,
                             "indistinguishable patterns have the same priority");
    }
    // The lowest rank is the highest priority. kNone has to be larger than any rank for this to
    // work.
    best = std::min(best, endings[i].rank);
  }
  return true;
}

bool AffixTrie::add(const Element& affix, uint32 node) {
  uint32 at = 0;
  if ((places_.empty() && !places_.push({})) || !spell(affix.prefix, at)) return false;
  if (places_[at].gap == kNone) {
    places_[at].gap = places_.size();
    // The gap's own index is stored in it, which makes it lead to itself. In an empty trie, prefix
    // "v" and suffix ".j" give root 0, "v" 1, gap 2, "." 3 and "j" 4; adding "v" with ".x" then
    // needs only place 5.
    if (!places_.push({.gap = places_[at].gap})) return false;
  }
  at = places_[at].gap;
  return spell(affix.suffix, at) && places_[at].nodes.push(node);
}

bool AffixTrie::spell(std::string_view text, uint32& at) {
  for (char byte : text) {
    Vector<Step>& steps = places_[at].steps;
    const Step* known = std::ranges::find(steps, byte, &Step::byte);
    if (known != steps.end()) {
      // An empty text leaves `at` where it was, so an affix without a suffix ends in the gap
      // itself.
      at = known->target;
    } else if (!steps.push({at = places_.size(), byte}) || !places_.push({})) {
      return false;
    }
  }
  return true;
}

}  // namespace zrt::pattern
