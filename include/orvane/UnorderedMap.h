/*
 * Makes orv::unordered_map a std::unordered_map with the default hash, equality and allocator.
 */
#pragma once

#include <orvane/String.h>

#include <unordered_map>

namespace orv {

template <class Key, class Value>
using unordered_map = std::unordered_map<Key, Value>;

}  // namespace orv
