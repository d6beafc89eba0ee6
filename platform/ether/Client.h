#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/ether/Frame.h"
#include "platform/queues/Queue.h"

namespace ether {

class ProgramLine;

// The one line of the running program, which speaks for its device and keeps etherd told of its facts.
std::shared_ptr<ProgramLine> deviceLine();
// Lines that need no launcher. A thing is forgotten when its line closes; an onlooker is no device at all.
// One that is published in a Program, `publish<ProgramLine>(line)`, is what deviceLine() answers there.
std::shared_ptr<ProgramLine> thingLine(DeviceInfo thing);
std::shared_ptr<ProgramLine> onlookerLine();

// One object's channel to one service of etherd. The line is open while it has a client, and is made again after each
// loss. etherd forgets all about a channel when the client or the line goes, so `connected` is where a client says
// what it wants, the first time too.
//
// Lives on its queue. Handlers come there, never from inside a call, and may destroy it; what was sent still leaves.
class Client {
public:
    struct Handlers {
        Task connected;
        std::function<void(const Frame&)> received;
        std::function<void(const Error&)> lost;  // also for each attempt to connect that fails
    };

    Client(ServiceID service, std::shared_ptr<Queue> queue, Handlers handlers,
           std::shared_ptr<ProgramLine> line = deviceLine());
    Client(const Client&) = delete;
    ~Client();

    bool connected() const;

    // False, and nothing is sent: not connected, or too large for a frame.
    template <Message T>
    bool send(const T& message) {
        return send(T::number, recordFields::encode(message));
    }

    // What etherd has not read yet. At FrameStream::unreadMax the line is lost, so whoever has much to send waits
    // between.
    std::size_t unread() const;
    void whenRead(Task handler);  // not after a loss

private:
    friend class ProgramLine;
    struct Channel;

    bool send(std::uint8_t number, Dictionary fields);

    const std::shared_ptr<ProgramLine> line_;
    const std::shared_ptr<Channel> channel_;
};

}  // namespace ether
