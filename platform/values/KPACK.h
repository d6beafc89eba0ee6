#pragma once

#include "platform/values/PropertyList.h"

// The compact encoding of small messages between devices: the binary property list, with its bounds.

inline Result<Bytes> KPACKEncoderCreateData(const Value& value) { return plist::write(value, plist::Format::binary); }

inline Result<Value> KPACKDecodeData(ByteView data) {
    if (!asText(data).starts_with("bplist")) return posixError(posix::badMessage);
    return plist::read(data);
}
