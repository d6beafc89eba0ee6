/*
 * Delivers the messages of a line in turns on its queue. wake() queues a turn, which hands over up
 * to 64 messages and then queues another, waits for more, or closes the line and calls the ended
 * handler.
 */
#include "platform/launch/MessagePipe.h"

#include "platform/queues/Lifetime.h"

namespace launch {
namespace {

constexpr int messagesPerTurn = 64;
constexpr int lastWordsMax = 4096;  // a grandchild that holds the line may talk for ever

}  // namespace

std::string_view Message::op() const {
    const auto* name = fields.find<std::string>("op");
    return name ? *name : std::string_view();
}

void MessagePipe::start(std::shared_ptr<Queue> queue, std::function<void(Message)> received, Task ended) {
    received_ = std::move(received);
    ended_ = std::move(ended);
    // A later call changes the handlers only: the line stays on its first queue.
    if (queue_) return;
    queue_ = std::move(queue);
    wake();
}

void MessagePipe::wake() {
    if (!queue_) return;
    queue_->async(weakly(this, [](MessagePipe& self) {
        if (self.deliver(messagesPerTurn)) return self.wake();
        if (self.closed_) return;
        if (!self.atEnd()) return self.awaitMore();
        // Copied, because the handler may call start() and so replace ended_ while it runs.
        const Task ended = self.ended_;
        self.close();
        ended();
    }));
}

bool MessagePipe::deliver(int limit) {
    while (limit--) {
        // Asked again before each message, since the handler may have closed the line.
        std::optional<Message> message = closed_ ? std::nullopt : take();
        if (!message) return false;
        const auto received = received_;  // the handler may replace itself
        received(*std::move(message));
    }
    return true;
}

void MessagePipe::drain() { deliver(lastWordsMax); }

void MessagePipe::close() {
    if (!std::exchange(closed_, true)) hangUp();
}

}  // namespace launch
