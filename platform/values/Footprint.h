#pragma once

#include "platform/values/Value.h"

// About what a value takes in memory. That can be many times its size in a property list, which names an object once
// and may use it often.
std::int64_t footprintOf(const Value& value);
std::int64_t footprintOf(const Dictionary& entries);
