#pragma once

#include "platform/values/Result.h"

// Property lists, binary 1.0 and XML. They hold booleans, numbers, texts, bytes, dates, arrays and dictionaries.
namespace plist {

enum class Format { binary, xml };

// Whether the value is made of those kinds only, and nests no deeper than valueDepthMax.
bool canHold(const Value& value);

Result<Bytes> write(const Value& value, Format format = Format::binary);

// Tells the form by the content. Safe for a stranger's bytes, if `valuesMax` says how many values his list may hold,
// with each key as one more: a short list can unfold to a million. Whole numbers come back signed where they fit.
Result<Value> read(ByteView data, std::size_t valuesMax = SIZE_MAX);
Result<Dictionary> readDictionary(ByteView data, std::size_t valuesMax = SIZE_MAX);

}  // namespace plist
