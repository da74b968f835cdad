// The scanner's handler that builds a tree of values.
//
// Nobody else sees the tree before it is complete, so the builder writes straight into the
// backings: no scopes, no splits, no search for cycles and no locked instructions. A container
// joins its parent when it opens, so a failure has only the root to release.
#pragma once

#include "zrt/value/scanner.h"

namespace zrt::value {

// The names that a text used last, so that the members of its many like objects can share them. The
// records of a stream have one cache.
class NameCache {
 public:
  // A short text pays for only a few slots.
  explicit NameCache(size_t textSize)
      : slots_(storage_, std::min(std::bit_ceil(textSize / 16), std::size(storage_))) {
    std::fill(slots_.begin(), slots_.end(), nullptr);
  }
  NameCache(const NameCache&) = delete;
  ~NameCache() {
    for (Name* name : slots_) {
      if (name) name->release();
    }
  }

  // Borrowed until the next call.
  Name* get(std::string_view text) {
    const uint64 hash = hashText(text);
    Name*& name = slots_[hash & (slots_.size() - 1)];
    if (name && name->hash() == hash && name->is(text)) return name;
    if (name) name->release();
    return name = Name::create(text, hash);
  }

 private:
  Name* storage_[256];
  std::span<Name*> slots_;
};

class TreeBuilder {
 public:
  static constexpr bool kWantsText = true;

  TreeBuilder(Lexer& lexer, zjsonduplicate duplicates)
      : lexer_(lexer), duplicates_(duplicates), names_(*lexer.config.stream.names) {}

  bool scalar(const Event& event) {
    zvalue* value = newScalar(event.token);
    return value && attach(event, value);
  }

  bool open(const Event& event) {
    zvalue* container = newContainer(event.token.kind);
    if (!container || !attach(event, container) || !parents_.push(container)) return false;
    return event.token.kind != ZVALUE_OBJECT ||
           objectOf(container->backing).members.reserve(lastObjectSize(event));
  }

  bool close(const Event& event) {
    if (event.token.kind == ZVALUE_OBJECT) {
      lastObjectSize(event) =
          std::min<size_t>(objectOf(parents_.back()->backing).members.size(), 64);
    }
    parents_.pop();
    return true;
  }

  zvalue* result(bool complete) {
    for (zvalue* value : dropped_) drop(value);
    if (complete) return root_;
    if (root_) drop(root_);
    return nullptr;
  }

 protected:
  // Takes the reference, also when it fails.
  bool attach(const Event& event, zvalue* value) {
    if (parents_.empty()) return (root_ = value);
    zvalue* parent = parents_.back();
    switch (event.key.Type) {
      case ZVALUE_KEY_INDEX:
        return itemsOf(parent->backing).push(value) || drop(value);
      case ZVALUE_KEY_STRING:
        return addMember(objectOf(parent->backing), event, value) || drop(value);
      default:
        return addToSetOrIntMap(parent, event, value) || drop(value);
    }
  }

  Lexer& lexer_;

 private:
  // Objects at one depth tend to be alike, so each starts with the size of the one before.
  uint8& lastObjectSize(const Event& event) { return objectSizes_[event.depth]; }

  static zvalue* newScalar(const Token& token) {
    if (token.kind == ZVALUE_STRING || token.kind == ZVALUE_BYTES) {
      return newText(token.kind, token.text);
    }
    if (token.kind == ZVALUE_BOOL) return token.bits ? &gTrueValue : &gFalseValue;
    return token.kind == ZVALUE_NULL ? &gNullValue : newNumber(token.kind, token.bits);
  }

  // False, to end a failure with. A value of the caller's own may run the caller's code as it goes,
  // and that must not touch the error.
  [[gnu::cold, gnu::noinline]] static bool drop(zvalue* value) {
    IsolateError isolated;
    MutationScope scope;
    release(value);
    return false;
  }

  [[gnu::noinline]] bool addToSetOrIntMap(zvalue* parent, const Event& event, zvalue* value) {
    if (parent->kind == ZVALUE_SET) return zrtValueSetAddTake(parent, &value);
    auto* first = static_cast<zvalue**>(zrtIntMapGet(intMapOf(parent->backing), event.key.Integer));
    if (first) return addDuplicate(*first, event, value, "duplicate %s integer map key");
    return zrtValueIntMapSetTake(parent, event.key.Integer, &value);
  }

  bool addMember(ObjectBacking& object, const Event& event, zvalue* value) {
    Name* name = names_.get(asText(event.key.String));
    if (!name) return false;
    if (Member* first = object.find(name->text(), name->hash())) {
      return addDuplicate(first->value, event, value, "duplicate %s object name");
    }
    if (!object.members.makeRoom()) return false;
    object.members.append({value, name->retainUnshared()});
    return true;
  }

  [[gnu::cold, gnu::noinline]] bool addDuplicate(zvalue*& first, const Event& event, zvalue* value,
                                                 cstr complaint) {
    if (duplicates_ == ZJSON_DUPLICATE_REJECT) {
      const TextFormat& format = lexer_.config.format;
      return lexer_.failAt(event.place, ZERR_EXISTS, format.duplicate, format.say(complaint));
    }
    // A container that lost has yet to receive its elements.
    if (duplicates_ == ZJSON_DUPLICATE_KEEP) return dropped_.push(value);
    drop(std::exchange(first, value));
    return true;
  }

  const zjsonduplicate duplicates_;
  zvalue* root_ = nullptr;
  Path<zvalue*> parents_;
  Vector<zvalue*> dropped_;
  NameCache& names_;
  uint8 objectSizes_[ZRT_VALUE_DEPTH_MAX] = {};
};

}  // namespace zrt::value
