// Lists on the wire. A grammar says how one item is read, and the three ways to go through a list
// are written once: checking all of it, looping over a checked one, and the exported cursors.
//
// A grammar has a `syntax` and `read(Parser&)`. If no two items may agree in some number, it also
// has `key(item)` and the message `kRepeated`.
#pragma once

#include <bitset>
#include <optional>

#include "zrt/tls/message/codec.h"

namespace zrt::tls {

template <class Grammar>
concept Keyed = requires {
  Grammar::kRepeated;
};

// A bit for every 16-bit number, so that no list, however it is chosen, takes more than one pass.
class IdSet {
 public:
  // False if it was there.
  bool insert(uint16 id) {
    bool fresh = !bits_[id];
    bits_[id] = true;
    return fresh;
  }

 private:
  std::bitset<kMax16 + 1> bits_;
};

// The index of the first number that is also an earlier one, or the count of numbers.
template <class T>
size_t firstRepeat(std::span<const T> items) {
  IdSet seen;
  size_t index = 0;
  while (index < items.size() && seen.insert(items[index])) ++index;
  return index;
}

template <class Grammar>
class List {
 public:
  using Item = decltype(std::declval<Grammar>().read(std::declval<Parser&>()));

  List() = default;
  explicit List(zbytesview data, Grammar grammar = {}) : data_(data), grammar_(grammar) {}

  [[nodiscard]] bool check() const {
    Parser in(grammar_.syntax, data_);
    if constexpr (Keyed<Grammar>) {
      if (in.empty()) return true;  // A common case, which needn't clear 8 KiB.
      for (IdSet seen; !in.empty();) {
        size_t at = in.offset();
        Item item = grammar_.read(in);
        in.requireAt(at, seen.insert(Grammar::key(item)), Grammar::kRepeated);
      }
    } else {
      while (!in.empty()) grammar_.read(in);
    }
    return in.ok();
  }

  // ---- For a list that has passed the check ----

  struct End {};
  class Iterator {
   public:
    explicit Iterator(const List& list)
        : grammar_(list.grammar_), in_(grammar_.syntax, list.data_) {
      ++*this;
    }
    const Item& operator*() const { return item_; }
    bool operator!=(End) const { return present_; }
    void operator++() {
      present_ = !in_.empty();
      if (present_) item_ = grammar_.read(in_);
    }

   private:
    Grammar grammar_;
    Parser in_;
    Item item_{};
    bool present_ = false;
  };
  Iterator begin() const { return Iterator(*this); }
  End end() const { return {}; }

  size_t count() const {
    size_t count = 0;
    for (Iterator item = begin(); item != end(); ++item) ++count;
    return count;
  }
  std::optional<Item> find(uint16 key) const {
    for (const Item& item : *this) {
      if (Grammar::key(item) == key) return item;
    }
    return std::nullopt;
  }

 private:
  zbytesview data_{};
  Grammar grammar_;
};

inline bool isPosition(zbytesview list, size_t offset) {
  return isValid(list) && offset <= list.Size;
}
bool isCursor(const auto* cursor) { return cursor && isPosition(cursor->Data, cursor->Offset); }

// One step of an exported cursor. A caller can make up a cursor, so nothing counts as checked.
template <class Grammar, class Cursor, class Item>
ztlsitemresult readAtCursor(const Grammar& grammar, Cursor* cursor, Item* output, cstr invalid) {
  if (!isCursor(cursor) || !output) {
    return grammar.syntax.call.refuse(invalid).as(ZTLS_ITEM_ERROR);
  }
  Parser in(grammar.syntax, cursor->Data, cursor->Offset);
  if (in.empty()) return ZTLS_ITEM_DONE;
  Item item = grammar.read(in);
  if (!in.ok()) return ZTLS_ITEM_ERROR;
  if constexpr (Keyed<Grammar>) {
    // The cursor has a bit for each low byte. Where that is set, the earlier items decide.
    uint16 key = Grammar::key(item);
    uint64& word = cursor->Seen[uint8(key) / 64];
    uint64 bit = uint64{1} << key % 64;
    if ((word & bit) && List<Grammar>({cursor->Data.Data, cursor->Offset}).find(key)) {
      return grammar.syntax.failAt(Grammar::kRepeated, cursor->Offset).as(ZTLS_ITEM_ERROR);
    }
    word |= bit;
  }
  cursor->Offset = in.offset();
  *output = item;
  return ZTLS_ITEM_VALUE;
}

// The result of an exported search.
template <class T>
ztlsitemresult publishFound(const std::optional<T>& found, T* output) {
  if (found) *output = *found;
  return found ? ZTLS_ITEM_VALUE : ZTLS_ITEM_DONE;
}

}  // namespace zrt::tls
