// A policy's lists as ranges.
#pragma once

#include <algorithm>
#include <span>

#include "zrt/tls_context.h"

namespace zrt::tls {

inline auto versionsOf(const ztlspolicy& policy) {
  return std::span(policy.Versions, policy.VersionCount);
}
inline auto ciphersOf(const ztlspolicy& policy) {
  return std::span(policy.Ciphers, policy.CipherCount);
}
inline auto groupsOf(const ztlspolicy& policy) {
  return std::span(policy.Groups, policy.GroupCount);
}
inline auto signaturesOf(const ztlspolicy& policy) {
  return std::span(policy.Signatures, policy.SignatureCount);
}

// Whether a list of the protocol's numbers, of whatever type, holds this one.
bool contains(const auto& list, uint32 value) {
  return std::any_of(std::begin(list), std::end(list), [=](uint32 item) { return item == value; });
}

// Whether an item of an array, given by reference, equals one before it.
template <class T>
bool isRepeat(const T* list, const T& item) {
  return std::find(list, &item, item) != &item;
}

}  // namespace zrt::tls
