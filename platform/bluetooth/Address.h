#pragma once

#include <optional>
#include <string>

#include "platform/values/Bytes.h"

// A Bluetooth address is six bytes; as a text, "0A:1B:2C:3D:4E:5F". Both answer nothing for anything else.
std::optional<std::string> formattedBluetoothAddress(ByteView address);
std::optional<Bytes> parseBluetoothAddress(std::string_view text);
