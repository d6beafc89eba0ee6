#pragma once

#include "platform/values/Result.h"

// Values as a person types and reads them. The types are bool, int, real, text, hex, date and json.

Result<Value> parseValue(std::string_view type, std::string_view text);
Value guessValue(std::string_view text);  // a word for yes or no, a number, else a text
std::string_view typeOf(const Value& value);
std::string showValue(const Value& value);  // as parseValue() reads it
