#pragma once

#include "platform/ether/FrameStream.h"
#include "platform/ether/Layout.h"
#include "platform/queues/Lifetime.h"

namespace etherd {

using ether::DeviceID;
using ether::Frame;
using ether::ServiceID;

// One channel of one line: an ether::Client, as its service sees it. It is there from its first frame until left().
class Caller {
public:
    static constexpr std::size_t unreadWhenBehind = 4 << 20;

    Caller(std::uint64_t number, DeviceID device, ether::FrameStream& line, ServiceID service, std::uint32_t channel,
           Task caughtUp);

    // Never calls back; a line that overflows is lost later.
    template <ether::Message T>
    void send(const T& message) const {
        line_.send(Frame::of(service_, channel_, message));
    }

    // Much is unread: leave out what may be missed, and keep what can wait. Service::caughtUp() follows a yes.
    bool isBehind();

    const std::uint64_t number;  // higher for a later one, and never used again: the key for a service's tables
    const DeviceID device;       // the word of the line's first frame, which no message can change

private:
    ether::FrameStream& line_;
    const ServiceID service_;
    const std::uint32_t channel_;
    const Task caughtUp_;
    bool awaitsReading_ = false;
    Lifetime lifetime_;
};

// One job of the neighbourhood. Made at its first use, from its row in Services.cpp; lives on the main queue.
class Service {
public:
    virtual ~Service() = default;

    virtual void received(Caller& caller, const Frame& frame) = 0;  // passes over numbers that it does not know
    virtual void left(Caller& caller) = 0;
    virtual void caughtUp(Caller&) {}

    // A device has come, gone or changed, or a distance or a cut has. Never from inside one of the service's calls.
    virtual void layoutChanged() {}
    virtual void forget(const DeviceID&) {}  // drops what is stored from it and for it
};

}  // namespace etherd
