#pragma once

#include "platform/values/Result.h"
#include "platform/values/Value.h"

// The bytes of an advertisement are fields: a number, a length and the value. One table says what each number is;
// docs/inside/nearby.md shows it.
namespace adField {

// Nearby info
inline constexpr std::string_view unlockEnabled = "ue", unlockWatch = "uw", watchLocked = "wl", activity = "activity";
// Actions, and whatever else describes a device
inline constexpr std::string_view name = "name", model = "model", classCode = "class", modelCode = "modelCode",
                                  osVersion = "osVersion", actionType = "action", needsSetup = "setup",
                                  needsKeyboard = "keyboard", problemFlags = "problems", requestSSID = "ssid",
                                  contactHashes = "hashes", address = "bdAddr", authTag = "at", colour = "cc";
inline constexpr std::string_view several = "several";  // the device has further actions on the air
// Accessories
inline constexpr std::string_view counterpart = "counterpart", publicAddress = "publicAddress",
                                  batteryCase = "batteryCase", batteryLeft = "batteryLeft",
                                  batteryRight = "batteryRight", battery = "battery";
// A battery's value is its percent, plus this while it charges.
inline constexpr std::uint64_t charging = 128;

enum class Kind { flag, number, battery, text, data, identifier };

struct Row {
    std::uint8_t number;
    std::string_view key;
    Kind kind;
    std::size_t sizeMin = 1, sizeMax = 1;  // of the value, in bytes
};

std::span<const Row> rows();
const Row* find(std::string_view key);

// Any bytes will do. An unknown or bad field is absent, and of two with one number the first good one counts.
// Flags are booleans and numbers are unsigned.
Dictionary decode(ByteView bytes);
// Fails for an unknown key, a value that does not fit its field, or more than an advertisement holds.
Result<Bytes> encode(const Dictionary& fields);

// For people: "lc=0", "name=Buds", "bdAddr=0a0b0c0d0e0f", "battery=80+".
std::string show(const Dictionary& fields);
Result<Value> parse(std::string_view key, std::string_view text);

}  // namespace adField
