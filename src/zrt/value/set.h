// Sets, and the equality and hash by which they tell their elements apart.
//
// All of these may call a handle's policy or an identity policy. The caller marks the containers
// that it is working on as busy.
#pragma once

#include "zrt/value/backing.h"

namespace zrt::value {

// Doesn't look into containers: without an identity policy one equals only itself.
bool shallowEqual(const zvalue* left, const zvalue* right);

// Fails with TYPE for what can't stand in a set.
bool checkHashable(const zvalue* value);
uint64 hashOf(const zvalue* hashable);

// Adds a hashable value unless an equal one is there. Takes the reference on success.
bool addElement(Backing* set, zvalue* value);
bool isSubset(Backing* left, Backing* right);

}  // namespace zrt::value
