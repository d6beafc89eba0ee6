#include "platform/kondu/Frame.h"

#include <algorithm>

#include "platform/kondu/Limits.h"
#include "platform/values/Archive.h"

namespace kondu {
namespace {

constexpr std::size_t lengthSize = 4, numberSize = 8;
constexpr std::size_t kindAt = lengthSize, objectAt = kindAt + 1, numberAt = objectAt + numberSize;
constexpr std::size_t headSize = numberAt + numberSize;
constexpr std::size_t usualFrameSize = 256;

bool nestsTooDeeply(const Payload& payload) {
    const auto entryTooDeep = [](const Entry& entry) { return binary::depthOf(entry.value) >= valueDepthMax; };
    const auto valueTooDeep = [](const Value& value) { return binary::depthOf(value) > valueDepthMax; };
    return (payload.body && std::ranges::any_of(*payload.body, entryTooDeep)) ||
           std::ranges::any_of(payload.values, valueTooDeep);
}

bool fitsItsKind(const Frame& frame) {
    const Array& values = frame.values;
    switch (frame.head.kind) {
        case FrameKind::message: return values.size() == 1 && values[0].as<Dictionary>();
        case FrameKind::call: return !values.empty() && values[0].as<std::string>();
        case FrameKind::reply: return true;
        case FrameKind::failure: return values.size() == 1 && unarchive<Error>(values[0]).value_or(Error{});
        case FrameKind::release:
        case FrameKind::hello: return values.empty();
    }
    return false;
}

}  // namespace

std::optional<Bytes> encodeFrame(const FrameHead& head, const Payload& payload, binary::ObjectCoder* objects) {
    if (nestsTooDeeply(payload) || payload.values.size() >= valuesPerFrameMax) return std::nullopt;

    Bytes frame;
    frame.reserve(usualFrameSize);
    frame.resize(lengthSize);
    frame.push_back(static_cast<std::uint8_t>(head.kind));
    appendLittleEndian(frame, head.object, numberSize);
    appendLittleEndian(frame, head.number, numberSize);
    if (payload.body) binary::encode(*payload.body, frame, objects);
    if (payload.method) binary::encode(Value(*payload.method), frame);
    for (const Value& value : payload.values) binary::encode(value, frame, objects);

    const std::size_t length = frame.size() - lengthSize;
    if (length > frameSizeMax) return std::nullopt;
    for (std::size_t i = 0; i < lengthSize; ++i) frame[i] = static_cast<std::uint8_t>(length >> (8 * i));
    return frame;
}

std::optional<std::size_t> frameSize(ByteView data) {
    if (data.size() < lengthSize) return 0;
    const std::size_t length = readLittleEndian(data.first(lengthSize));
    if (length < headSize - lengthSize || length > frameSizeMax) return std::nullopt;
    if (data.size() > kindAt) {
        const auto kind = static_cast<FrameKind>(data[kindAt]);
        if (kind < FrameKind::message || kind > FrameKind::hello) return std::nullopt;
    }
    return lengthSize + length;
}

std::optional<Frame> decodeFrame(ByteView data, binary::ObjectCoder* objects) {
    Frame frame{{static_cast<FrameKind>(data[kindAt]), readLittleEndian(data.subspan(objectAt, numberSize)),
                 readLittleEndian(data.subspan(numberAt, numberSize))}};
    for (ByteView rest = data.subspan(headSize); !rest.empty();) {
        auto value = binary::take(rest, objects);
        if (!value || frame.values.size() == valuesPerFrameMax) return std::nullopt;
        frame.values.push_back(std::move(*value));
    }
    if (!fitsItsKind(frame)) return std::nullopt;
    return frame;
}

}  // namespace kondu
