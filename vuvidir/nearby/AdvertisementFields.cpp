#include "vuvidir/nearby/AdvertisementFields.h"

#include <algorithm>

#include "platform/bluetooth/Advertisement.h"
#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

namespace adField {

namespace {

constexpr std::uint64_t percentMax = 100;

constexpr Row table[] = {
    {1, unlockEnabled, Kind::flag},
    {2, unlockWatch, Kind::flag},
    {3, watchLocked, Kind::flag},
    {4, activity, Kind::number},

    {16, name, Kind::text, 1, 64},
    {17, model, Kind::text, 1, 32},
    {18, classCode, Kind::number},
    {19, modelCode, Kind::number},
    {20, osVersion, Kind::number},
    {21, actionType, Kind::number},
    {22, needsSetup, Kind::flag},
    {23, needsKeyboard, Kind::flag},
    {24, problemFlags, Kind::number, 1, 8},
    {25, requestSSID, Kind::text, 1, 32},
    {26, contactHashes, Kind::data, 9, 9},
    {27, address, Kind::data, 6, 6},
    {28, authTag, Kind::data, 1, 16},
    {29, colour, Kind::number},
    {30, several, Kind::flag},

    {48, "lc", Kind::number},
    {49, "locP", Kind::number, 1, 4},
    {50, "locS", Kind::number, 1, 4},
    {51, "hsStatus", Kind::number, 1, 4},
    {52, "subType", Kind::number},
    {53, "pid", Kind::number, 1, 4},
    {54, "pid2", Kind::number, 1, 4},
    {55, "csVs", Kind::number},
    {56, "csLC", Kind::number},
    {57, "csLS", Kind::number},
    {58, "matID", Kind::number, 1, 2},
    {59, publicAddress, Kind::data, 6, 6},
    {60, "paired", Kind::number},
    {61, counterpart, Kind::identifier, 16, 16},
    {62, batteryCase, Kind::battery},
    {63, batteryLeft, Kind::battery},
    {64, batteryRight, Kind::battery},
    {65, battery, Kind::battery},
};

Error unfit(std::string_view key) {
    const Row* const row = find(key);
    std::string text = formatText("The value does not fit the field '%s'", key);
    if (!row)
        text = formatText("There is no field '%s'", key);
    else if (row->kind == Kind::text)
        text = formatText("'%s' takes %d to %d bytes of text in one line", key, row->sizeMin, row->sizeMax);
    return statusError(kSFStatusParameter, text);
}

bool isPlainText(std::string_view text) { return isUtf8(text) && withoutControlCharacters(text) == text; }

// Null when the bytes do not fit the row.
Value read(const Row& row, ByteView bytes) {
    if (bytes.size() < row.sizeMin || bytes.size() > row.sizeMax) return {};
    std::uint64_t number = 0;
    for (const std::uint8_t byte : bytes) number = number << 8 | byte;

    switch (row.kind) {
        case Kind::flag: return number <= 1 ? Value(number == 1) : Value();
        case Kind::number: return number;
        case Kind::battery: return (number & ~charging) <= percentMax ? Value(number) : Value();
        case Kind::text: return isPlainText(asText(bytes)) ? Value(asText(bytes)) : Value();
        case Kind::data: return Bytes(bytes.begin(), bytes.end());
        case Kind::identifier: break;
    }
    Uuid identifier;
    std::ranges::copy(bytes, identifier.bytes.begin());
    return identifier;
}

// Empty when the value is of another kind.
Bytes write(const Row& row, const Value& value) {
    if (row.kind == Kind::text) return toBytes(value.to<std::string>().value_or(""));
    if (row.kind == Kind::data) return value.to<Bytes>().value_or(Bytes());
    if (row.kind == Kind::identifier) {
        const Uuid* identifier = value.as<Uuid>();
        return identifier ? Bytes(identifier->bytes.begin(), identifier->bytes.end()) : Bytes();
    }
    Bytes bytes;
    if (auto number = value.to<std::uint64_t>())
        for (; bytes.empty() || *number != 0; *number >>= 8) bytes.insert(bytes.begin(), *number & 0xFF);
    return bytes;
}

std::string shown(const Row& row, const Value& value) {
    if (const std::string* text = value.as<std::string>()) return *text;
    if (const Bytes* bytes = value.as<Bytes>()) return toHex(*bytes);
    if (const Uuid* identifier = value.as<Uuid>()) return identifier->text();
    const auto number = value.to<std::uint64_t>().value_or(0);
    if (row.kind == Kind::battery && (number & charging)) return std::to_string(number - charging) + "+";
    return std::to_string(number);
}

Value parsed(const Row& row, std::string_view text) {
    const auto orNull = [](const auto& optional) { return optional ? Value(*optional) : Value(); };
    if (row.kind == Kind::text) return text;
    if (row.kind == Kind::data) return orNull(fromHex(text));
    if (row.kind == Kind::identifier) return orNull(Uuid::parse(text));
    if (row.kind != Kind::battery) return orNull(parseNumber<std::uint64_t>(text));

    const bool charges = text.ends_with('+');
    const auto percent = parseNumber<std::uint64_t>(text.substr(0, text.size() - charges));
    return percent && *percent <= percentMax ? Value(*percent + (charges ? charging : 0)) : Value();
}

}  // namespace

std::span<const Row> rows() { return table; }

const Row* find(std::string_view key) {
    const auto row = std::ranges::find(table, key, &Row::key);
    return row == std::end(table) ? nullptr : row;
}

Dictionary decode(ByteView bytes) {
    Dictionary fields;
    while (bytes.size() >= 2 && bytes.size() - 2 >= bytes[1]) {
        const auto row = std::ranges::find(table, bytes[0], &Row::number);
        if (row != std::end(table) && !fields.contains(row->key))
            if (Value value = read(*row, bytes.subspan(2, bytes[1])); !value.isNull())
                fields[row->key] = std::move(value);
        bytes = bytes.subspan(2 + bytes[1]);
    }
    return fields;
}

Result<Bytes> encode(const Dictionary& fields) {
    Bytes bytes;
    for (const auto& [key, value] : fields) {
        const Row* row = find(key);
        const Bytes written = row ? write(*row, value) : Bytes();
        if (!row || read(*row, written).isNull()) return unfit(key);
        bytes.insert(bytes.end(), {row->number, static_cast<std::uint8_t>(written.size())});
        bytes.insert(bytes.end(), written.begin(), written.end());
    }
    if (bytes.size() > bluetooth::advertisementSizeMax)
        return statusError(kSFStatusParameter, "The fields are too many for one advertisement");
    return bytes;
}

std::string show(const Dictionary& fields) {
    std::vector<std::string> pieces;
    for (const auto& [key, value] : fields)
        if (const Row* row = find(key)) pieces.push_back(key + "=" + shown(*row, value));
    return join(pieces, " ");
}

Result<Value> parse(std::string_view key, std::string_view text) {
    const Row* row = find(key);
    const Value value = row ? read(*row, write(*row, parsed(*row, text))) : Value();
    if (value.isNull()) return unfit(key);
    return value;
}

}  // namespace adField
