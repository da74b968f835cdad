/*
 * Exercises scalars through the exported functions, along with the rules for truth, equality,
 * hashing and type ids that reach beyond one kind. Refusals are checked together with their error
 * code, and often with the fact that nothing was changed by them. Steps within a test build on
 * each other: a variable, a block pointer or a type id left by one expectation is the starting
 * point of the next, so their order matters.
 */
#include <algorithm>
#include <cmath>

#include "zrt/value/value_testing.h"

namespace zrt::test {
namespace {

TEST(Scalar, GettersReadExactlyTheirKind) {
  // A marker: the failed reads below must leave it at 7.
  int64 integer = 7;
  uint64 natural;
  double real;
  bool flag;
  EXPECT_FAILS(zrtValueGetInt(Value(zrtValueUInt(1)), &integer), ZERR_TYPE);
  // The text 1 parses as an integer, and getters don't convert, so even a number that a double
  // could hold exactly is refused.
  EXPECT_FAILS(zrtValueGetFloat(json("1"), &real), ZERR_TYPE);
  EXPECT_FAILS(zrtValueGetInt(nullptr, &integer), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtValueGetInt(json("1"), nullptr), ZERR_ARGUMENT);
  EXPECT_EQ(integer, 7);
  EXPECT_TRUE(zrtValueGetTime(Value(zrtValueTime(-5)), &integer) && integer == -5);
  EXPECT_TRUE(zrtValueGetUInt(Value(zrtValueUInt(UINT64_MAX)), &natural) && natural == UINT64_MAX);
  // The sign bit is tested because -0.0 == 0.0 would hide a lost sign.
  EXPECT_TRUE(zrtValueGetFloat(json("-0.0"), &real) && std::signbit(real));
  EXPECT_TRUE(zrtValueGetBool(zrtValueBool(true), &flag) && flag);
  EXPECT_STREQ(zrtValueTypeName(ZVALUE_INT_MAP), "int_map");
  EXPECT_STREQ(zrtValueTypeName(ZVALUE_INVALID), "invalid");
}

TEST(Scalar, TextIsCopiedOrTakenOver) {
  // The explicit length of 30 keeps the bytes behind the embedded NUL. The byte 0xFF can't occur
  // in UTF-8, so this also shows that building a string doesn't check its encoding.
  const std::string_view content("any\0bytes \xFF and enough of them", 30);
  zstrview view;
  Value copied = zrtValueString(strView(content));
  ASSERT_TRUE(zrtValueGetString(copied, &view));
  EXPECT_EQ(asText(view), content);
  EXPECT_EQ(view.Data[view.Size], '\0');
  // The output would lie in the string's own text, and writing the view there would overwrite it.
  EXPECT_FAILS(zrtValueGetString(copied, (zstrview*)view.Data), ZERR_ARGUMENT);
  EXPECT_FAILS(zrtValueString({nullptr, 3}), ZERR_ARGUMENT);
  // The size is refused before a byte is read, so the short literal is never overrun.
  EXPECT_FAILS(zrtValueString({"", SIZE_MAX}), ZERR_RANGE, "memory size overflow");

  str block = static_cast<str>(zrtMemDup(content.data(), content.size()));
  Value taken = zrtValueStringTake(&block, content.size());
  EXPECT_EQ(block, nullptr);
  EXPECT_TRUE(zrtValueEqual(taken, copied));
  // The block pointer is null since the take above: with size 5 that is an error, with size 0 an
  // empty string.
  EXPECT_FAILS(zrtValueStringTake(&block, 5), ZERR_ARGUMENT);
  EXPECT_EQ(show(Value(zrtValueStringTake(&block, 0))), "\"\"");

  // The block's first bytes hold its own address, so clearing that pointer would write into the
  // block being taken. `data` holds the same address outside the block and can be taken. The last
  // check then finds the block at its old address with its content intact.
  bytes* selfHolding = static_cast<bytes*>(zrtMalloc(16));
  bytes data = *selfHolding = reinterpret_cast<bytes>(selfHolding);
  EXPECT_FAILS(zrtValueBytesTake(selfHolding, 16), ZERR_ARGUMENT);
  Value binary = zrtValueBytesTake(&data, 16);
  zbytesview held;
  EXPECT_TRUE(zrtValueGetBytes(binary, &held) && held.Data == *selfHolding && held.Size == 16);
}

TEST(Scalar, Truthiness) {
  for (cstr text : {"null", "false", "0", "-0.0", "\"\"", "[]", "{}"}) {
    EXPECT_FALSE(zrtValueTruthy(json(text))) << text;
  }
  // NaN compares unequal to 0, times and pointers are true whatever their bits, and the last two
  // have one item and one byte.
  for (Value value : {zrtValueFloat(NAN), zrtValuePointer(nullptr), zrtValueTime(0),
                      json("[0]").release(), json("\"0\"").release()}) {
    EXPECT_TRUE(zrtValueTruthy(value));
  }
}

// The rows sit where a careless conversion goes wrong: UINT64_MAX turned into a double rounds to
// 2^64, yet the two must differ.
TEST(Scalar, NumbersAreEqualAndHashAlikeAcrossKinds) {
  // Equal within a row, different between rows.
  const std::vector<std::vector<zvalue*>> rows = {
      {zrtValueInt(0), zrtValueUInt(0), zrtValueFloat(0.0), zrtValueFloat(-0.0)},
      {zrtValueInt(-1), zrtValueFloat(-1)},
      {zrtValueUInt(UINT64_MAX)},
      {zrtValueFloat(0x1p64)},
      {zrtValueInt(INT64_MAX), zrtValueUInt(INT64_MAX)},
      {zrtValueUInt(1ull << 63), zrtValueFloat(0x1p63)},
      {zrtValueInt(INT64_MIN), zrtValueFloat(-0x1p63)},
      {zrtValueFloat(NAN), zrtValueFloat(-NAN)},
      {zrtValueFloat(0.5)},
      {zrtValueTime(0)},
      {zrtValueBool(false)},
      {zrtValueString({"a", 1}), zrtValueString({"a", 1})},
      {zrtValueBytes(bytesView("a"))}};
  auto hash = [](const zvalue* value) {
    uint64 result = 0;
    EXPECT_TRUE(zrtValueHash(value, &result));
    return result;
  };
  for (auto& row : rows) {
    for (auto& other : rows) {
      for (zvalue* left : row) {
        for (zvalue* right : other) {
          EXPECT_EQ(zrtValueScalarEqual(left, right), &row == &other) << show(left) << show(right);
          // Equal values must hash alike. That unequal ones differ is expected of these samples
          // only, since hashes may collide in general.
          EXPECT_EQ(hash(left) == hash(right), &row == &other);
        }
      }
    }
  }
  for (auto& row : rows) std::for_each(row.begin(), row.end(), zrtValueRelease);

  uint64 unused;
  EXPECT_FAILS(zrtValueHash(json("{}"), &unused), ZERR_TYPE);
  EXPECT_FAILS(zrtValueScalarEqual(json("[]"), json("[]")), ZERR_TYPE);
}

TEST(Scalar, TypeIdsBindOnceAndRebindOnlyInPrivate) {
  Value value = json("[]");
  EXPECT_FAILS(zrtValueTypeIdBind(zrtValueNull(), 1), ZERR_STATE);
  EXPECT_FAILS(zrtValueTypeIdBind(value, 0), ZERR_ARGUMENT);
  EXPECT_TRUE(zrtValueTypeIdBind(value, 5) && zrtValueTypeIdBind(value, 5));
  EXPECT_FAILS(zrtValueTypeIdBind(value, 6), ZERR_STATE);
  // The temporary second reference makes the count 2, which blocks rebinding. It is gone by the
  // next line, where the same call succeeds with another id.
  EXPECT_FAILS(zrtValueTypeIdRebind(Value(zrtValueRetain(value)), 6), ZERR_STATE);
  EXPECT_TRUE(zrtValueTypeIdRebind(value, 1));
  EXPECT_EQ(zrtValueTypeId(Value(zrtValueClone(value))), 1u);
  EXPECT_EQ(zrtValueTypeId(Value(zrtValueDeepClone(value))), 1u);
  EXPECT_TRUE(identifyByCount(value));
  // A sole owner isn't enough once the container has an identity.
  EXPECT_FAILS(zrtValueTypeIdRebind(value, 6), ZERR_STATE);
}

}  // namespace
}  // namespace zrt::test
