#pragma once

#include <deque>
#include <mutex>

#include "platform/launch/MessagePipe.h"
#include "platform/queues/Engine.h"

namespace launch {

// A line between two processes. Its connections are socket pairs. What the socket does not take at once is kept, within
// bounds. A peer that sends nonsense has ended the line.
class SocketPipe final : public MessagePipe {
public:
    static std::shared_ptr<SocketPipe> make(Engine& engine, Descriptor socket);

    explicit SocketPipe(Engine& engine) : engine_(engine) {}

    void send(Message message) override;
    void finish() override;
    std::optional<Message> take() override;
    NewConnection makeConnection() override;
    std::unique_ptr<Stream> open(Parcel& parcel) override;

private:
    bool atEnd() const override { return atEnd_; }
    void awaitMore() override { readable_->arm(); }
    void hangUp() override;

    std::weak_ptr<SocketPipe> weakSelf();
    void keepLocked(Message message);
    bool flushLocked();  // false: the socket is full

    Engine& engine_;
    bool atEnd_ = false;

    std::mutex mutex_;
    std::unique_ptr<Watch> readable_;  // owns the socket
    std::unique_ptr<Watch> writable_;  // on a duplicate; made when the socket is first full
    std::deque<Message> unsent_;
};

}  // namespace launch
