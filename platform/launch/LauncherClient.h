#pragma once

#include <list>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/Ending.h"
#include "platform/launch/EventInbox.h"
#include "platform/launch/NotifyClient.h"
#include "platform/queues/Random.h"

namespace launch {

// A program's end of its line to the launcher, over a socket or in memory. When the line ends, so does the program.
class LauncherClient final : public kondu::LauncherLine, public std::enable_shared_from_this<LauncherClient> {
public:
    // Publishes the line, and what stands on it, in the running program. `welcome` is the launcher's first message.
    // When the launcher has ended first, so does the program, after `launcherHasGone`.
    static Result<std::shared_ptr<LauncherClient>> open(std::shared_ptr<MessagePipe> pipe, const Message& welcome,
                                                        Task launcherHasGone = {});

    LauncherClient(Program& program, std::shared_ptr<MessagePipe> pipe, kondu::Peer self,
                   std::vector<std::string> services, std::shared_ptr<NotifyPage> page);

    std::unique_ptr<Stream> connect(const std::string& service, Task refused) override;
    std::unique_ptr<Stream> connect(Endpoint endpoint) override;
    Result<Subscription> listen(const std::string& service, Accept accept) override;
    Anonymous listen(Accept accept) override;
    Subscription beginTransaction() override { return ending_->beginTransaction(); }
    Subscription beginLastingTransaction() override { return ending_->beginLastingTransaction(); }
    Subscription onTerminationImminent(Task handler) override {
        return ending_->onTerminationImminent(std::move(handler));
    }
    void endWhenIdle() override { ending_->endWhenIdle(); }
    const kondu::Peer& self() const override { return self_; }
    int openTransactions() const { return ending_->openTransactions(); }

private:
    using Address = std::variant<std::string, std::uint64_t>;  // a service, or an endpoint's token
    struct Client {
        Message connection;
        Subscription transaction;
    };

    std::unique_ptr<Stream> sendConnection(Dictionary fields);
    Subscription listening(Address address);
    std::shared_ptr<Accept> listenerAt(const Address& address);

    // On the line's queue.
    void received(Message message);
    void routed(const Dictionary& fields);
    void acceptWaiting();
    void accept(const Accept& listener, const Message& connection);
    void confirm(const Message& message);

    const std::shared_ptr<MessagePipe> pipe_;
    const kondu::Peer self_;
    const std::vector<std::string> services_;
    Random& random_;
    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<Ending> ending_;
    const std::shared_ptr<NotifyClient> notify_;
    std::shared_ptr<EventInbox> events_;
    Subscription flush_;
    std::list<Client> waiting_;  // for a listener; not confirmed yet

    std::mutex mutex_;
    std::map<Address, std::shared_ptr<Accept>> listeners_;
    std::map<std::uint64_t, Task> refusals_;
    std::uint64_t lastRequest_ = 0;
};

}  // namespace launch
