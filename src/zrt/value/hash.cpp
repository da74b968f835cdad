// The equality of values that aren't compared by content, and the hash that agrees with it.
#include <cmath>

#include "zrt/value/set.h"

namespace zrt::value {
namespace {

// A number in the one form that all its equals share. The form doubles as the seed of its hash.
struct Number {
  enum Form : uint64 {
    kSigned = 0x3C6EF372FE94F82A,    // An integer that fits int64.
    kUnsigned = 0x08D12E6B76C84D11,  // One that fits only uint64.
    kReal = 0xDAA66D2C7DDF743F,
    kNan = 0,
  };
  bool operator==(const Number&) const = default;
  Form form;
  uint64 bits;
};

Number numberOf(const zvalue* value) {
  if (value->kind != ZVALUE_FLOAT) {
    // Only a value above INT64_MAX counts as unsigned, so the signed 5 and the unsigned 5 both
    // become {kSigned, 5}.
    bool large = value->kind == ZVALUE_UINT && value->bits > INT64_MAX;
    return {large ? Number::kUnsigned : Number::kSigned, value->bits};
  }
  const double real = value->real;
  // Every NaN gets the same form and bits, so here NaNs equal one another, unlike under the `==`
  // of doubles.
  if (std::isnan(real)) return {Number::kNan, 0};
  // The range is tested before the cast, which would be undefined outside it. 2.0 becomes the
  // integer 2 and -0.0 becomes 0, but 2.5 is cut to 2, differs and stays real.
  if (real >= -0x1p63 && real < 0x1p63 && int64(real) == real) {
    return {Number::kSigned, uint64(int64(real))};
  }
  // Doubles this large are whole numbers, so the cast is exact and needs no comparison. 0x1p63
  // matches the unsigned 9223372036854775808.
  if (real >= 0x1p63 && real < 0x1p64) return {Number::kUnsigned, uint64(real)};
  return {Number::kReal, value->bits};
}

bool handlesEqual(const HandleShell& left, const HandleShell& right) {
  // Without an `Equal`, two separate handles are unequal even if they hold the same pointer.
  if (left.ops != right.ops || left.data != right.data || !left.ops->Equal) return false;
  if (!checkUsable(&left) || !checkUsable(&right)) return false;
  BusyMark busy(&left, &right);
  return left.ops->Equal(left.pointer, right.pointer, left.data);
}

bool identitiesEqual(const zvalue* left, const zvalue* right) {
  const Identity& identity = identityOf(left);
  // A null `equal` ends the test at once, so such a container equals only itself, through the
  // pointer test in `shallowEqual`.
  return identity.equal && identity == identityOf(right) && left->typeId == right->typeId &&
         identity.equal(left, right, identity.data);
}

// The finalizer of SplitMix64, without and with its first step.
uint64 mix(uint64 bits) {
  bits *= 0xBF58476D1CE4E5B9;
  bits = (bits ^ bits >> 27) * 0x94D049BB133111EB;
  return bits ^ bits >> 31;
}
// The shift binds tighter than the last `^`, so this is x ^ (x >> 30) for x = seed ^ payload.
uint64 mix(uint64 seed, uint64 payload) { return mix((seed ^ payload) ^ (seed ^ payload) >> 30); }

bool lacksEqual(const zvalue* value) {
  return value->kind == ZVALUE_HANDLE && !asHandle(value).ops->Equal;
}

}  // namespace

bool shallowEqual(const zvalue* left, const zvalue* right) {
  if (left == right) return true;
  // Numbers come before the test of kinds, or the integer 1 and the real 1.0 would differ.
  if (left->isNumber()) return right->isNumber() && numberOf(left) == numberOf(right);
  if (left->isContainer()) return right->isContainer() && identitiesEqual(left, right);
  if (left->kind != right->kind) return false;
  if (left->kind == ZVALUE_HANDLE) return handlesEqual(asHandle(left), asHandle(right));
  return left->isText() ? left->text() == right->text() : left->bits == right->bits;
}

bool checkHashable(const zvalue* value) {
  // `Equal` stands for `Hash` as well, since `zrtValueHandleTake` accepts both or neither. Weak
  // references have neither and so can't be hashed.
  return (value->isContainer() ? hasIdentity(value) : !lacksEqual(value)) || fail(ZERR_TYPE);
}

// The value must have passed `checkHashable`, because the callbacks for handles and containers are
// called without a test for null.
uint64 hashOf(const zvalue* value) {
  if (value->isNumber()) {
    Number number = numberOf(value);
    // NaN needs a constant of its own: its form and bits are both 0, which `mix` would turn into
    // 0, the hash of null.
    return number.form == Number::kNan ? 0xDDD3D5A110A57E1D : mix(number.form, number.bits);
  }
  switch (value->kind) {
    case ZVALUE_NULL:
      return 0;
    case ZVALUE_BOOL:
      return mix(0x9E3779BB07979AF0 ^ value->bits);
    case ZVALUE_STRING:
      // Strings and bytes with the same content are unequal, and their different seeds keep their
      // hashes apart.
      return mix(0x78DDE6E5FD29F054, hashText(value->text()));
    case ZVALUE_BYTES:
      return mix(0x1715609F7C746C69, hashText(value->text()));
    case ZVALUE_TIME:
      return mix(0xB54CDA58FBBEE87E, value->bits);
    case ZVALUE_POINTER:
      return mix(0x538454127B096493, value->bits);
    case ZVALUE_HANDLE: {
      BusyMark busy(value);
      const HandleShell& handle = asHandle(value);
      return mix(0xF1BBCDCBFA53E0A8, handle.ops->Hash(handle.pointer, handle.data));
    }
    default: {
      uint64 hash = identityOf(value).hash(value, identityOf(value).data);
      // The type id is mixed in because `identitiesEqual` demands equal ids.
      return hash ^ (value->typeId + 0x9E3779B97F4A7C15 + (hash << 6) + (hash >> 2));
    }
  }
}

}  // namespace zrt::value

using namespace zrt;
using namespace zrt::value;

bool zrtValueScalarEqual(const zvalue* left, const zvalue* right) {
  if (!checkUsable(left) || !checkUsable(right)) return false;
  if (left->isContainer() || right->isContainer()) return fail(ZERR_TYPE);
  // Two different handles that can't be compared are an error rather than unequal. A false result
  // may thus mean either, and the error tells which.
  if (left != right && (lacksEqual(left) || lacksEqual(right))) return fail(ZERR_TYPE);
  return shallowEqual(left, right);
}

bool zrtValueHash(const zvalue* value, uint64* hash) {
  if (!checkUsable(value) || !checkOutput(value, hash) || !checkHashable(value)) return false;
  *hash = hashOf(value);
  return true;
}
