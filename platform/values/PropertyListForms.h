#pragma once

#include "platform/values/Result.h"

// The two forms behind PropertyList.h. The writers take only what plist::canHold().
namespace plist {

inline constexpr std::string_view binarySignature = "bplist00";

Bytes writeBinary(const Value& value);
Result<Value> readBinary(ByteView data, std::size_t valuesMax);

Result<Bytes> writeXml(const Value& value);
Result<Value> readXml(std::string_view text, std::size_t valuesMax);

Error malformed(std::string_view why);
Error tooManyValues();

}  // namespace plist
