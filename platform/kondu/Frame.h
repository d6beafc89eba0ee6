#pragma once

#include "platform/values/Binary.h"

// What a connection carries. docs/inside/kondu.md describes it.
namespace kondu {

enum class FrameKind : std::uint8_t { message = 1, call, reply, failure, release, hello };

struct FrameHead {
    FrameKind kind;
    std::uint64_t object = 0;  // 0: what the connection exports
    std::uint64_t number = 0;  // of the call, 0 without a reply; in a release, how often the object was received
};

// The values of an outgoing frame, borrowed.
struct Payload {
    const Dictionary* body = nullptr;
    const std::string* method = nullptr;
    std::span<const Value> values = {};
};

struct Frame {
    FrameHead head;
    Array values;
    std::size_t memory = 0;  // that the values take, roughly
};

// Nothing when the frame would be too large, hold too many values or nest too deeply for its receiver.
std::optional<Bytes> encodeFrame(const FrameHead& head, const Payload& payload, binary::ObjectCoder* objects);

// The size of the frame with which the data begins, whether or not all of it is there; 0 when that cannot be told
// yet, and nothing when no frame begins like this.
std::optional<std::size_t> frameSize(ByteView data);

// Nothing when the values are malformed or not what the kind carries.
std::optional<Frame> decodeFrame(ByteView frame, binary::ObjectCoder* objects);

}  // namespace kondu
