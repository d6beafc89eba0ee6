/*
 * Turns a frame's head and values into bytes and back. encodeFrame measures everything first and
 * refuses what the limits forbid, then writes the head and the values, and fills in the length
 * last. decodeFrame reads the head unchecked, so it needs exactly one whole frame that frameSize
 * has already passed; it then tests the values against the kind.
 */
#include "platform/kondu/Frame.h"

#include "platform/kondu/Limits.h"
#include "platform/values/Archive.h"

namespace kondu {
namespace {

constexpr std::size_t lengthSize = 4, numberSize = 8;
// The kind is at byte 4, the object at 5 and the number at 13, so the values begin at 21.
constexpr std::size_t kindAt = lengthSize, objectAt = kindAt + 1, numberAt = objectAt + numberSize;
constexpr std::size_t headSize = numberAt + numberSize;

binary::Extent extentOf(const Payload& payload, const Value& method) {
    binary::Extent extent;
    if (payload.body) extent.add(binary::extentOf(*payload.body));
    if (payload.method) extent.add(binary::extentOf(method));
    for (const Value& value : payload.values) extent.add(binary::extentOf(value));
    return extent;
}

bool fitsItsKind(const Frame& frame) {
    const Array& values = frame.values;
    switch (frame.head.kind) {
        case FrameKind::message: return values.size() == 1 && values[0].as<Dictionary>();
        case FrameKind::call: return !values.empty() && values[0].as<std::string>();
        case FrameKind::reply: return true;
        // A value that is no Error becomes an empty one, which tests false, so a failure has to
        // carry a real error.
        case FrameKind::failure: return values.size() == 1 && unarchive<Error>(values[0]).value_or(Error{});
        case FrameKind::release:
        case FrameKind::hello: return values.empty();
    }
    return false;
}

}  // namespace

std::optional<Bytes> encodeFrame(const FrameHead& head, const Payload& payload, binary::ObjectCoder* objects) {
    const Value method = payload.method ? Value(*payload.method) : Value();
    const binary::Extent extent = extentOf(payload, method);
    // The length on the wire leaves out its own 4 bytes, so only the other 17 of the head count
    // here, as in frameSize.
    const bool tooLong = headSize - lengthSize + extent.size > frameSizeMax;
    const bool tooMany = payload.values.size() + (payload.method ? 1 : 0) > valuesPerFrameMax;
    // Refusing comes before the first encode, so `objects` is not used for a frame that is never
    // sent.
    if (tooLong || tooMany || !extent.isDecodable()) return std::nullopt;

    Bytes frame;
    frame.reserve(headSize + extent.size);
    frame.resize(lengthSize);
    frame.push_back(static_cast<std::uint8_t>(head.kind));
    appendLittleEndian(frame, head.object, numberSize);
    appendLittleEndian(frame, head.number, numberSize);
    if (payload.body) binary::encode(*payload.body, frame, objects);
    if (payload.method) binary::encode(method, frame);
    for (const Value& value : payload.values) binary::encode(value, frame, objects);

    const std::size_t length = frame.size() - lengthSize;
    // Lowest byte first: a length of 300 becomes 44, 1, 0, 0.
    for (std::size_t i = 0; i < lengthSize; ++i) frame[i] = static_cast<std::uint8_t>(length >> (8 * i));
    return frame;
}

std::optional<std::size_t> frameSize(ByteView data) {
    if (data.size() < lengthSize) return 0;
    const std::size_t length = readLittleEndian(data.first(lengthSize));
    if (length < headSize - lengthSize || length > frameSizeMax) return std::nullopt;
    // An unknown kind is refused as soon as the fifth byte is there, without waiting for the rest.
    if (data.size() > kindAt) {
        const auto kind = static_cast<FrameKind>(data[kindAt]);
        if (kind < FrameKind::message || kind > FrameKind::hello) return std::nullopt;
    }
    return lengthSize + length;
}

std::optional<Frame> decodeFrame(ByteView data, binary::ObjectCoder* objects) {
    Frame frame{{static_cast<FrameKind>(data[kindAt]), readLittleEndian(data.subspan(objectAt, numberSize)),
                 readLittleEndian(data.subspan(numberAt, numberSize))}};
    // One budget for all values of the frame, lowered by take; what was used of it goes into
    // `memory`.
    std::size_t valuesLeft = binary::valueCountMax;
    for (ByteView rest = data.subspan(headSize); !rest.empty();) {
        auto value = binary::take(rest, valuesLeft, objects);
        if (!value || frame.values.size() == valuesPerFrameMax) return std::nullopt;
        frame.values.push_back(std::move(*value));
    }
    if (!fitsItsKind(frame)) return std::nullopt;
    frame.memory = binary::Extent{.values = binary::valueCountMax - valuesLeft, .size = data.size()}.memory();
    return frame;
}

}  // namespace kondu
