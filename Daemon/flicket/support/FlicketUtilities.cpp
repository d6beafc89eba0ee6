/*
 * Holds program-wide state of beaming: its queue, the peer records, and a table from server
 * connections to the SDFlicketConnection that belongs to each. Both registries have a mutex of
 * their own, so they can be used from different queues. Peer changes are announced on the main
 * queue after unlocking. The other functions carry over a copied-files count, estimate the memory
 * that values take, and create an assertion against idle sleep.
 */
#include "Daemon/flicket/support/FlicketUtilities.h"

#include <algorithm>

#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

struct FlicketQueue {
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.flicket.queue");
};

struct PeerRegistry {
    using Record = std::pair<const void*, Dictionary>;

    std::mutex mutex;
    std::vector<Record> records;  // the oldest first
};

struct ConnectionRegistry {
    struct Served {
        // Holding the server connection keeps its address, the key of the map, from being used
        // again while the entry exists.
        std::shared_ptr<const void> serverConnection;
        // Weak, so the table does not keep this connection alive; a lookup can find an entry and
        // still return null.
        std::weak_ptr<SDFlicketConnection> connection;
    };

    std::mutex mutex;
    std::map<const void*, Served> served;
};

void postPeerChanged(const void* owner) {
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
        // Leaves the replaced dictionary in the parameter, so live objects in it are released
        // after the lock. A listed owner keeps its age.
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
        // Removing the last record stays silent. The guard is destroyed before the dictionary
        // declared above it.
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

void setFlicketConnection(std::shared_ptr<const void> serverConnection, std::weak_ptr<SDFlicketConnection> connection) {
    const auto registry = Program::current().shared<ConnectionRegistry>();
    std::lock_guard lock(registry->mutex);
    // The right side of an assignment is evaluated first, so moving serverConnection there would
    // leave get() with null as the key.
    registry->served[serverConnection.get()] = {serverConnection, std::move(connection)};
}

std::shared_ptr<SDFlicketConnection> getFlicketConnection(const void* serverConnection) {
    const auto registry = Program::current().shared<ConnectionRegistry>();
    std::lock_guard lock(registry->mutex);
    const auto found = registry->served.find(serverConnection);
    return found == registry->served.end() ? nullptr : found->second.connection.lock();
}

void removeFlicketConnection(const void* serverConnection) {
    const auto registry = Program::current().find<ConnectionRegistry>();
    if (!registry) return;
    std::unique_lock lock(registry->mutex);
    const auto removed = registry->served.extract(serverConnection);
    // Being declared after the lock, the extracted entry would otherwise be destroyed before it,
    // and releasing the last reference could run a destructor under the mutex.
    lock.unlock();
}

void storeFilesCopied(Dictionary& destination, const Dictionary& source) {
    if (!source.contains(kSFOperationFilesCopiedKey)) {
        destination.erase(kSFOperationFilesCopiedKey);
        return;
    }
    const auto copied = source.at(kSFOperationFilesCopiedKey).to<std::int64_t>();
    const Array* files = destination.find<Array>(kSFOperationFilesKey);
    if (!copied) return flicket_log.error("storeFilesCopied::NumberGetValue failed");
    if (!files) return flicket_log.error("storeFilesCopied::kSFOperationFilesKey is missing");
    const std::int64_t last = std::max<std::int64_t>(std::ssize(*files) - 1, 0);
    destination[kSFOperationFilesCopiedKey] = std::min(*copied, last);
}

// An estimate: sizeof(Entry) for every value, containers included, plus the bytes of texts and
// data. An array of "abc" and "de" comes to 3 * sizeof(Entry) + 5. The recursion goes as deep as
// the values are nested.
std::int64_t footprintOf(const Value& value) {
    std::int64_t bytes = sizeof(Entry);
    if (const auto* text = value.as<std::string>()) bytes += std::ssize(*text);
    if (const auto* data = value.as<Bytes>()) bytes += std::ssize(*data);
    if (const auto* entries = value.as<Dictionary>()) bytes += footprintOf(*entries);
    if (const auto* elements = value.as<Array>())
        for (const Value& element : *elements) bytes += footprintOf(element);
    return bytes;
}

std::int64_t footprintOf(const Dictionary& entries) {
    std::int64_t bytes = 0;
    // The value's footprint already includes sizeof(Entry); adding it here would count it twice.
    for (const Entry& entry : entries) bytes += footprintOf(entry.value);
    return bytes;
}

// The ID is not kept here, so the caller has to remember it to refer to the assertion later.
PowerAssertionID preventIdleSleepAssertion() {
    return PowerAssertions::current()->create(
        {{"BundleID", "com.velmar.Vuvidir"}, {"AssertType", "PreventIdleSleep"}, {"AssertName", "Flicket"}});
}
