#pragma once

#include "platform/values/RecordFields.h"

// What travels between a program and etherd. docs/inside/ether.md gives the bytes.
namespace ether {

inline constexpr int protocolVersion = 1;
inline constexpr std::size_t frameSizeMax = 2 << 20;  // without its length

// Each has a row in Frame.cpp, and all but `line` one in etherd/Services.cpp.
enum class ServiceID : std::uint8_t {
    line = 0,
    directory = 1,
    tap = 2,
    air = 3,
    link = 4,
    messages = 5,
    push = 6,
    affinor = 7,
    pairing = 8,
    keychain = 9,
    wifi = 10,
    ranging = 11,
    attachment = 12,
    storage = 13,
    albums = 14,
};

std::string_view serviceName(ServiceID service);  // as people type and read it; empty for an unknown one

// A message is a struct with its number, from 1 and unique within its service, and the list of its fields:
//
//     struct Ring {
//         static constexpr std::uint8_t number = 1;
//         std::string bell;
//         static void fields(auto& ring, auto field) { field("bell", ring.bell); }
//     };
template <class T>
concept Message = requires {
    { T::number } -> std::convertible_to<std::uint8_t>;
};

template <std::uint8_t messageNumber>
struct MessageWithoutFields {
    static constexpr std::uint8_t number = messageNumber;
    static void fields(auto&, auto) {}
};

// In every service: the sender is done with the channel.
using CloseChannel = MessageWithoutFields<0>;

struct Frame {
    ServiceID service{};
    std::uint8_t number = 0;
    std::uint32_t channel = 0;  // tells apart the objects of a program that use the service
    Dictionary fields;

    template <Message T>
    static Frame of(ServiceID service, std::uint32_t channel, const T& message) {
        return {service, T::number, channel, recordFields::encode(message)};
    }

    // Nothing for another message. Fields that are missing or of another kind have their defaults.
    template <Message T>
    std::optional<T> as() const {
        if (number != T::number) return std::nullopt;
        return recordFields::decode<T>(fields);
    }
};

}  // namespace ether
