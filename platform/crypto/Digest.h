#pragma once

#include "platform/values/Bytes.h"

Bytes sha256(ByteView data);  // 32 bytes
Bytes sha1(ByteView data);    // 20 bytes
Bytes md5(ByteView data);     // 16 bytes; only to name content
inline Bytes sha256(std::string_view text) { return sha256(asBytes(text)); }
inline Bytes sha1(std::string_view text) { return sha1(asBytes(text)); }
