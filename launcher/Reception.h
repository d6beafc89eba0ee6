#pragma once

#include "launcher/Adoption.h"
#include "platform/queues/Engine.h"

namespace launch {

// The device's socket file: hears each caller's first word. Either that is a request, which is answered, or the
// connection becomes the line of a nobody. Lives on the launcher's queue, for as long as the process.
class Reception {
public:
    Reception(Launcher& launcher, Descriptor listener, std::function<void(Duration grace)> stop);

private:
    struct Caller {
        int process;
        std::shared_ptr<MessagePipe> line;
        Queue::Delayed timeOut;
    };

    void acceptCaller();
    void greet(Descriptor socket);
    std::shared_ptr<MessagePipe> release(std::uint64_t caller);
    void heard(std::shared_ptr<MessagePipe> line, Message firstWord);
    Result<Message> answer(const Message& request);

    Launcher& launcher_;
    const std::function<void(Duration grace)> stop_;
    const std::shared_ptr<Queue> queue_;
    Adoption adoption_;
    std::unique_ptr<Watch> listener_;
    std::map<std::uint64_t, Caller> callers_;
    std::uint64_t lastCaller_ = 0;
};

}  // namespace launch
