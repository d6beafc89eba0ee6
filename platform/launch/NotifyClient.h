#pragma once

#include <map>
#include <mutex>

#include "platform/launch/MessagePipe.h"
#include "platform/launch/NotifyPage.h"
#include "platform/queues/Lifetime.h"

namespace launch {

// A program's side of notify names; NotifyName is its face. Published in the Program; for any thread.
//
// A poster counts his post in the page before he tells the launcher. An observer remembers the count that it has
// seen, so it need not wait for its registration to arrive, and hears no post twice.
class NotifyClient : public std::enable_shared_from_this<NotifyClient> {
public:
    NotifyClient(std::shared_ptr<MessagePipe> pipe, std::shared_ptr<NotifyPage> page)
        : page(std::move(page)), pipe_(std::move(pipe)) {}

    void post(const std::string& name);
    Subscription observe(const std::string& name, std::shared_ptr<Queue> queue, Task handler);
    void posted(const std::string& name);  // the launcher's word

    const std::shared_ptr<NotifyPage> page;

private:
    struct Observer {
        std::shared_ptr<Queue> queue;
        Task handler;
        std::uint64_t seen;
    };

    void remove(const std::string& name, const std::shared_ptr<Observer>& observer);

    const std::shared_ptr<MessagePipe> pipe_;
    std::mutex mutex_;
    std::map<std::string, std::vector<std::shared_ptr<Observer>>> observers_;
};

}  // namespace launch
