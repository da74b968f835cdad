// What this folder's tests share. They write values as JSON wherever they can.
#pragma once

#include <functional>
#include <vector>

#include "testing/test.h"
#include "zrt/core/owned.h"
#include "zrt/json.h"

namespace zrt::test {

// An owned reference that passes for the pointer.
struct Value : Handle<zvalue, zrtValueRelease> {
  Value(zvalue* value = nullptr) : unique_ptr(value) {}
  operator zvalue*() const { return get(); }
};

inline Value json(std::string_view text) { return zrtJsonParse(strView(text)); }

inline bool appendTo(zbytesview piece, ptr text) {
  *static_cast<std::string*>(text) += asText(piece);
  return true;
}

// The text under a configuration, or the message of the failure.
inline std::string write(const zvalue* value, const zjsonwriteconfig& config) {
  std::string text;
  return zrtJsonWrite(value, &config, appendTo, &text) ? text : zrtErrorMessage(zrtGetError());
}

// Shows sets as arrays, integer maps as objects and what JSON lacks as null.
inline std::string show(const zvalue* value) {
  zjsonwriteconfig config;
  zrtJsonWriteConfigInit(&config);
  config.Flags = ZJSON_WRITE_CONTAINER_COMPAT;
  config.Unsupported = ZJSON_UNSUPPORTED_NULL;
  return write(value, config);
}

inline Value setOf(std::string_view jsonArray) {
  Value items = json(jsonArray), set = zrtValueSet();
  for (size_t i = 0; i < zrtValueCount(items); i++) zrtValueSetAdd(set, zrtValueArrayGet(items, i));
  return set;
}

// `innermost` inside so many arrays. Built from the top, which no depth limit hinders.
inline Value nested(size_t depth, zvalue* innermost) {
  Value root = zrtValueArray();
  zvalue* array = root;
  for (; depth > 1; depth--, array = zrtValueArrayGet(array, 0)) {
    zrtValueArrayAppendNew(array, zrtValueArray());
  }
  zrtValueArrayAppendNew(array, innermost);
  return root;
}

// A handle that calls a function when it is dropped.
inline zvalue* onDrop(std::function<void()> action) {
  using Action = decltype(action);
  static constexpr zvaluehandleops kOps = {
      .Drop = [](ptr handle, ptr) { (*std::unique_ptr<Action>(static_cast<Action*>(handle)))(); }};
  ptr handle = new Action(std::move(action));
  return zrtValueHandleTake(&handle, &kOps, nullptr);
}

// Makes a container equal to others of its kind that have as many elements.
inline bool identifyByCount(zvalue* container) {
  return zrtValueTypeIdBind(container, 1) &&
         zrtValueIdentityBind(
             container, [](const zvalue*, ptr) { return uint64{7}; },
             [](const zvalue* left, const zvalue* right, ptr) {
               return zrtValueCount(left) == zrtValueCount(right);
             },
             nullptr);
}

}  // namespace zrt::test
