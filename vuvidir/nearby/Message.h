#pragma once

#include "platform/values/Result.h"

namespace nearby {

// Of a message as it is encoded. With what a session and TLS add it fits one frame.
inline constexpr std::size_t messageSizeMax = 124 << 10;
inline constexpr std::size_t messageValuesMax = 4096;
inline constexpr int messageDepthMax = 32;

// What the two ends of a session send each other, of all kinds. Its dictionaries hold no archived objects.
struct Message {
    enum class Kind { none, event, request, response, object, objectRequest };

    Kind kind = Kind::none;
    std::uint64_t request = 0;  // the number that the session gives a request, and that its response repeats
    Uuid identifier;
    std::int64_t status = 0;
    Dictionary header, object;
    Bytes body;

    bool isRequest() const { return kind == Kind::request || kind == Kind::objectRequest; }

    Result<Bytes> write() const;                  // kSFStatusTooLarge, kSFStatusParameter
    static Result<Message> read(ByteView bytes);  // safe for a stranger's bytes

    static void fields(auto& message, auto field) {
        field("kind", message.kind);
        field("request", message.request);
        field("id", message.identifier);
        field("status", message.status);
        field("header", message.header);
        field("object", message.object);
        field("body", message.body);
    }
};

}  // namespace nearby
