#pragma once

#include "platform/log/Log.h"
#include "platform/streams/Stream.h"
#include "platform/values/Descriptor.h"

namespace launch {

inline constexpr Log lineLog{"line"};

// The "op" of each message between a program and the launcher. docs/inside/launcher.md gives their fields.
namespace op {
// First words at the device's socket, and their answers.
inline constexpr std::string_view adopt = "adopt", run = "run", programs = "programs", stop = "stop";
inline constexpr std::string_view answer = "answer";
// From a program.
inline constexpr std::string_view connect = "connect", confirm = "confirm";
inline constexpr std::string_view post = "post", observe = "observe", forget = "forget";
inline constexpr std::string_view wantEnd = "want-end", busy = "busy", ending = "ending";
// From the launcher.
inline constexpr std::string_view welcome = "welcome", routed = "routed", connection = "connection";
inline constexpr std::string_view posted = "posted", event = "event";
inline constexpr std::string_view mayEnd = "may-end", terminationImminent = "termination-imminent";
}  // namespace op

// What travels beside a message: a descriptor or, inside one process, the end of a connection itself.
struct Parcel {
    Descriptor descriptor;
    std::unique_ptr<Stream> stream;
};

struct Message {
    std::string_view op() const;

    Dictionary fields;
    std::shared_ptr<Parcel> parcel;
    int sender = 0;  // of a received one: the process, by the kernel's word
};

// One end of a line between a program and the launcher: whole messages, in order. send() is for any thread; after
// start() the rest belongs to the queue.
class MessagePipe : public std::enable_shared_from_this<MessagePipe> {
public:
    struct NewConnection {
        std::unique_ptr<Stream> own;
        std::shared_ptr<Parcel> other;
    };

    virtual ~MessagePipe() = default;

    // May be called again, also from a handler, to hand the line on.
    void start(std::shared_ptr<Queue> queue, std::function<void(Message)> received, Task ended);
    void drain();  // delivers what has arrived, now
    void close();  // no handler comes any more, and the other side sees the end

    virtual void send(Message message) = 0;  // never blocks; to a peer that has gone it does nothing
    virtual void finish() = 0;               // before an exit: waits a little until the other side has read everything
    virtual std::optional<Message> take() = 0;  // the next message, if one has arrived

    // Connections of the kind that this line can carry.
    virtual NewConnection makeConnection() = 0;
    virtual std::unique_ptr<Stream> open(Parcel& parcel) = 0;  // nullptr: it holds none

protected:
    void wake();  // for any thread: take() may have something

    virtual bool atEnd() const = 0;  // after take() had nothing: it never will
    virtual void awaitMore() = 0;    // call wake() when there is
    virtual void hangUp() = 0;

private:
    bool deliver(int limit);  // false: nothing is left

    std::shared_ptr<Queue> queue_;
    std::function<void(Message)> received_;
    Task ended_;
    bool closed_ = false;
};

}  // namespace launch
