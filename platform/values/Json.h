#pragma once

#include "platform/values/Result.h"

// JSON as RFC 8259 has it.
namespace json {

// On one line, without blanks, and always valid. Numbers that JSON cannot hold become null, and what is not UTF-8
// becomes U+FFFD. Dates and UUIDs are written as their text, bytes as base64, all other foreign kinds as null.
std::string write(const Value& value);

// Safe for a stranger's bytes: refuses what is not UTF-8, lone surrogates, numbers beyond a double, nesting deeper
// than valueDepthMax, more values than `valuesMax` and anything after the value. Whole numbers come back signed where
// they fit, else unsigned, else as a double. Of equal keys the last wins.
Result<Value> read(std::string_view text, std::size_t valuesMax = SIZE_MAX);
Result<Dictionary> readDictionary(std::string_view text, std::size_t valuesMax = SIZE_MAX);

}  // namespace json
