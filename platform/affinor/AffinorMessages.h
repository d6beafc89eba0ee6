#pragma once

#include "platform/affinor/AffinorLinkClient.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"

// The messages of ServiceID::affinor. A channel is one activated client.
namespace ether::affinor {

inline constexpr std::size_t requestIDSizeMax = 255;

using Activate = MessageWithoutFields<1>;  // answered with Devices: now, and at each change

struct Devices {
    static constexpr std::uint8_t number = 2;
    std::vector<AffinorDevice> devices;

    static void fields(auto& message, auto field) { field("devices", message.devices); }
};

struct Register {
    static constexpr std::uint8_t number = 3;
    std::string requestID;
    std::int64_t time = 0;  // on any clock of the device, so that the order outlasts the neighbourhood

    static void fields(auto& message, auto field) {
        field("request-id", message.requestID);
        field("time", message.time);
    }
};

// What a request or a response holds. It travels encoded, so that nothing in it can spoil a frame.
struct Content {
    std::optional<Dictionary> body;
    Dictionary options;
    Error error;

    static void fields(auto& content, auto field) {
        field("body", content.body);
        field("options", content.options);
        field("error", content.error);
    }
};
inline constexpr std::size_t contentSizeMax = AffinorMessageSizeMax + (64 << 10);

// Answered with one Response, unless it is cancelled.
struct Request {
    static constexpr std::uint8_t number = 4;
    std::uint64_t ticket = 0;  // the asker's own number for it
    DeviceID to;
    std::string requestID;
    bool forceBLE = false;
    Bytes content;

    static void fields(auto& request, auto field) {
        field("ticket", request.ticket);
        field("to", request.to);
        field("request-id", request.requestID);
        field("force-ble", request.forceBLE);
        field("content", request.content);
    }
};

// What etherd says of a request or a response that it hands on.
struct Stamp {
    DeviceID sender;
    std::uint64_t xid = 0;
    int linkType = 0;

    static void fields(auto& stamp, auto field) {
        field("sender", stamp.sender);
        field("xid", stamp.xid);
        field("link-type", stamp.linkType);
    }
};

struct Incoming {
    static constexpr std::uint8_t number = 5;
    Stamp stamp;
    std::string requestID;
    Bytes content;

    static void fields(auto& incoming, auto field) {
        Stamp::fields(incoming.stamp, field);
        field("request-id", incoming.requestID);
        field("content", incoming.content);
    }
};

struct Respond {
    static constexpr std::uint8_t number = 6;
    std::uint64_t xid = 0;
    Bytes content;

    static void fields(auto& respond, auto field) {
        field("xid", respond.xid);
        field("content", respond.content);
    }
};

struct Response {
    static constexpr std::uint8_t number = 7;
    std::uint64_t ticket = 0;
    Stamp stamp;
    int status = 0;  // an AffinorStatus, in place of content
    Bytes content;

    static void fields(auto& response, auto field) {
        field("ticket", response.ticket);
        Stamp::fields(response.stamp, field);
        field("status", response.status);
        field("content", response.content);
    }
};

struct Cancel {
    static constexpr std::uint8_t number = 8;
    std::uint64_t ticket = 0;

    static void fields(auto& cancel, auto field) { field("ticket", cancel.ticket); }
};

}  // namespace ether::affinor
