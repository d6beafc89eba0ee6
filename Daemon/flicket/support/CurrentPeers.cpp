/*
 * Keeps one record per owner in a list that belongs to the current program, guarded by its mutex,
 * and hands out a copy of the front one. Adding appends or overwrites, removing erases, and both
 * tell observers through a notice queued on the main queue once the lock is released. The removal
 * that empties the list is the exception and posts nothing.
 */
#include "Daemon/flicket/support/CurrentPeers.h"

#include <algorithm>
#include <mutex>

#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"

namespace {

struct FlicketQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.flicket.queue");
};

struct PeerRegistry {
    using Record = std::pair<const void*, Dictionary>;

    std::mutex mutex;
    std::vector<Record> records;  // the oldest first
};

void postPeerChanged(const void* owner) {
    // Only the address travels to the main queue. The owner may be gone by then, so observers can
    // compare it but must not follow it.
    Program::current().mainQueue->async([owner] { NotificationCenter::current()->post(kFlicketPeerChanged, owner); });
}

}  // namespace

std::shared_ptr<Queue> flicketQueue() { return Program::current().shared<FlicketQueue>()->queue; }

void addCurrentPeerInfo(Dictionary peerInfo, const void* owner) {
    const auto registry = Program::current().shared<PeerRegistry>();
    {
        std::lock_guard lock(registry->mutex);
        auto record = std::ranges::find(registry->records, owner, &PeerRegistry::Record::first);
        if (record == registry->records.end()) record = registry->records.insert(record, {owner, {}});
        // An owner that is already listed keeps its place. The old dictionary moves into the
        // parameter, which outlives the lock.
        std::swap(record->second, peerInfo);
    }
    postPeerChanged(owner);
}

void removeCurrentPeerInfo(const void* owner) {
    const auto registry = Program::current().find<PeerRegistry>();
    if (!registry) return;
    Dictionary removed;  // may hold live objects, which must not die under the lock
    {
        std::lock_guard lock(registry->mutex);
        const auto record = std::ranges::find(registry->records, owner, &PeerRegistry::Record::first);
        if (record == registry->records.end()) return;
        removed = std::move(record->second);
        registry->records.erase(record);
        if (registry->records.empty()) return;
    }
    postPeerChanged(owner);
}

std::optional<Dictionary> copyCurrentPeerInfo() {
    const auto registry = Program::current().shared<PeerRegistry>();
    std::lock_guard lock(registry->mutex);
    if (registry->records.empty()) return {};
    return registry->records.front().second;
}
