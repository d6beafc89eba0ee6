/*
 * Converts Bluetooth addresses between bytes and text.
 */
#include "platform/bluetooth/Address.h"

#include "platform/values/Text.h"

constexpr std::size_t bluetoothAddressSize = 6;

std::optional<std::string> formattedBluetoothAddress(ByteView address) {
    if (address.size() != bluetoothAddressSize) return {};
    std::vector<std::string> pairs;
    for (std::size_t index = 0; index < address.size(); ++index) pairs.push_back(toHex(address.subspan(index, 1)));
    return upperAscii(join(pairs, ":"));
}

std::optional<Bytes> parseBluetoothAddress(std::string_view text) {
    const std::optional<Bytes> address = fromHex(join(split(text, ':'), ""));
    // Formatting the bytes again checks the colons: "0A1B:2C:3D:4E:5F" decodes to six bytes, but
    // differs from "0A:1B:2C:3D:4E:5F" and is refused. Lower case passes.
    return address && formattedBluetoothAddress(*address) == upperAscii(text) ? address : std::nullopt;
}
