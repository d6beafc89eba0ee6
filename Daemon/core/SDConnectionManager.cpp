#include "Daemon/core/SDConnectionManager.h"

#include <algorithm>

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/kondu/Holdings.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Queues.h"

namespace {

constexpr kondu::Holdings::Kind holdingOf(CompanionRow::Kind kind) {
    using enum CompanionRow::Kind;
    const std::string_view name = kind == serviceManager   ? "service managers"
                                  : kind == hotspotSession ? "hotspot sessions"
                                                           : "unlock managers";
    return {name, SDConnectionManager::objectsOfAKindMax};
}

}  // namespace

SDConnectionManager::SDConnectionManager(std::shared_ptr<const CoreRegistry> registry, kondu::Peer client)
    : registry_(std::move(registry)), client_(std::move(client)), queue_(SFMainQueue()) {}

void SDConnectionManager::velmarAccountSignedIn(kondu::Reply<Error> reply) {
    SDStatusMonitor::sharedMonitor()->lookAtAccount();
    reply({});
}

void SDConnectionManager::velmarAccountSignedOut(kondu::Reply<Error> reply) {
    SDStatusMonitor::sharedMonitor()->lookAtAccount();
    reply({});
}

void SDConnectionManager::createServiceManagerWithReply(ObjectReply reply) {
    create(CompanionRow::Kind::serviceManager, nullptr, reply);
}

void SDConnectionManager::createHotspotSessionForClientProxy(std::shared_ptr<kondu::Target> clientProxy,
                                                             ObjectReply reply) {
    create(CompanionRow::Kind::hotspotSession, std::move(clientProxy), reply);
}

void SDConnectionManager::createUnlockManagerWithReply(ObjectReply reply) {
    create(CompanionRow::Kind::unlockManager, nullptr, reply);
}

void SDConnectionManager::create(CompanionRow::Kind kind, std::shared_ptr<kondu::Target> clientProxy,
                                 const ObjectReply& reply) {
    queue_->assertCurrent();
    const auto row = std::ranges::find(registry_->companionObjects, kind, &CompanionRow::kind);
    if (row == registry_->companionObjects.end()) return reply.fail(SFStatusError(kSFStatusUnsupported));
    auto place = queue_->program.shared<kondu::Holdings>()->take(client_.process, holdingOf(kind));
    if (!place) return reply.fail(posixError(posix::noMemory));

    const std::uint64_t number = ++lastNumber_;
    const Task forget = weakly(this, [number](SDConnectionManager& self) {
        std::erase_if(self.handed_, [&](const Handed& handed) { return handed.number == number; });
    });
    const auto object =
        row->make({client_, std::move(clientProxy), [queue = queue_, forget] { queue->async(forget); }});
    if (!object) return reply.fail(object.error());
    // One that has finished still counts while the client holds it.
    const auto held = std::make_shared<std::pair<Subscription, CompanionRow::Object>>(std::move(*place), *object);
    const std::shared_ptr<kondu::Target> counted(held, object->target.get());
    handed_.push_back({kind, number, *object, counted});
    reply(counted, {});
}

void SDConnectionManager::cleanUpConnections() {
    queue_->assertCurrent();
    auto all = std::exchange(handed_, {});
    std::ranges::stable_sort(all, {}, &Handed::kind);
    for (const Handed& handed : all)
        if (handed.object.cleanUp) handed.object.cleanUp();
}
