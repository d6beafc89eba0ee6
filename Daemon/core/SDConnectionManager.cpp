#include "Daemon/core/SDConnectionManager.h"

#include <algorithm>

#include "Daemon/status/SDStatusMonitor.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Queues.h"

SDConnectionManager::SDConnectionManager(std::shared_ptr<const CoreRegistry> registry, kondu::Peer client)
    : registry_(std::move(registry)), client_(std::move(client)), queue_(SFMainQueue()) {}

void SDConnectionManager::velmarAccountSignedIn(kondu::Reply<Error> reply) {
    SDStatusMonitor::sharedMonitor()->handleVelmarAccountSignIn();
    reply({});
}

void SDConnectionManager::velmarAccountSignedOut(kondu::Reply<Error> reply) {
    SDStatusMonitor::sharedMonitor()->handleVelmarAccountSignOut();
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
    std::erase_if(living_, [](const auto& entry) { return entry.second.expired(); });
    if (living_.count(kind) >= objectsOfAKindMax) return reply.fail(posixError(posix::noMemory));

    const std::uint64_t number = ++lastNumber_;
    const Task forget = weakly(this, [number](SDConnectionManager& self) {
        std::erase_if(self.handed_, [&](const Handed& handed) { return handed.number == number; });
    });
    const auto object =
        row->make({client_, std::move(clientProxy), [queue = queue_, forget] { queue->async(forget); }});
    if (!object) return reply.fail(object.error());
    handed_.push_back({kind, number, *object});
    living_.emplace(kind, object->target);
    reply(object->target, {});
}

void SDConnectionManager::cleanUpConnections() {
    queue_->assertCurrent();
    auto all = std::exchange(handed_, {});
    std::ranges::stable_sort(all, {}, &Handed::kind);
    for (const Handed& handed : all)
        if (handed.object.cleanUp) handed.object.cleanUp();
}
