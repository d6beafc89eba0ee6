/*
 * Gives a program its handle on a notify name. The constructor looks up the client and the name's
 * slot once; state and count are then read straight from shared memory, while posts and observers
 * go through the client.
 */
#include "platform/launch/NotifyName.h"

#include "platform/launch/NotifyClient.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"

namespace {
constexpr Log notifyLog{"notify"};
}

struct NotifyName::Slot {
    std::string name;
    std::shared_ptr<launch::NotifyClient> client;
    launch::NotifyPage::Slot& shared;
};

NotifyName::NotifyName(std::string name) {
    const auto client = Program::current().find<launch::NotifyClient>();
    if (!client) fatal(Program::current().name + " has no line to a launcher");
    // Looked up before the name is moved away. The reference stays valid because the Slot keeps
    // the client, and the client keeps the page.
    auto& shared = client->page->slot(name);
    slot_ = std::make_shared<Slot>(Slot{std::move(name), client, shared});
}

std::uint64_t NotifyName::state() const { return slot_->shared.state; }

void NotifyName::setState(std::uint64_t value) const {
    // Names without a slot of their own share the spare one, so a state written there would appear
    // under all of them.
    if (slot_->client->page->isSpare(slot_->shared))
        notifyLog.fault("The device has too many notify names: %{public}s gets no state", slot_->name);
    else
        slot_->shared.state = value;
}

std::uint64_t NotifyName::posts() const { return slot_->shared.posts; }

void NotifyName::post() const { slot_->client->post(slot_->name); }

Subscription NotifyName::observe(std::shared_ptr<Queue> queue, Task handler) const {
    return slot_->client->observe(slot_->name, std::move(queue), std::move(handler));
}
