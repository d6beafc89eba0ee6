#pragma once

#include "platform/kondu/Connection.h"
#include "platform/plinthos/GuestProtocol.h"
#include "platform/plinthos/Stage.h"

// What all guests are made of. All of it belongs to the main queue.
namespace plinthos {

// Listens on one of the manifest's services while the subscription is held. `accepted` sets up each connection of the
// home process, which is then resumed; all others are refused.
Subscription serveHomeProcess(std::string service, std::function<void(kondu::Connection&)> accepted);

// A Stage, or an interface derived from it, whose calls go to the host.
template <class Interface, class Host>
class HostedStage : public Interface {
public:
    explicit HostedStage(kondu::Connection& connection) : host_(connection.remote<Host>()) {}

    void show(screen::Update update) override { host_->update(std::move(update)); }
    void fail(Error error) override { host_->fail(std::move(error)); }

protected:
    const std::shared_ptr<Host> host_;
};

// Runs the task behind what the main queue holds now, where a page's changes of this turn wait.
void afterThisTurn(Task task);

// A SceneGuest, or an interface derived from it, that hands the user's actions to its content.
template <class Interface, class ContentKind = screen::Content>
class ContentGuest : public Interface {
public:
    void handle(screen::Action action) override {
        if (const auto content = content_; content && appeared_) content->handle(action);
    }
    void settle(kondu::Reply<Error> reply) override {
        afterThisTurn([reply] { reply({}); });
    }

    void dropContent() {
        const auto content = std::move(content_);
        if (std::exchange(appeared_, false)) content->disappear();
    }

protected:
    void showContent() {
        if (const auto content = content_; content && !std::exchange(appeared_, true)) content->appear();
    }

    std::shared_ptr<ContentKind> content_;
    bool appeared_ = false;
};

}  // namespace plinthos
