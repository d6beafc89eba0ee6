#include "courierd/pairing/PairingBook.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"

namespace pairing {
namespace {

constexpr Log bookLog{"pairing"};
constexpr std::size_t eventsKept = 64, endedKept = 64;

template <class T>
void appendKeeping(std::size_t count, std::vector<T>& list, T element) {
    list.push_back(std::move(element));
    if (list.size() > count) list.erase(list.begin());
}

void describe(Pairing& pairing, const ether::DeviceInfo& peer) {
    pairing.bluetoothID = Uuid::parse(peer.bluetoothID).value_or(Uuid());
    pairing.profile = {peer.name, peer.modelCode, peer.modelNumber, peer.systemVersion, peer.enclosureMaterial};
}

}  // namespace

// The registry as it will be if the change can be stored.
class Book::Draft : public Registry {
public:
    Pairing* find(const Uuid& pairingID) {
        const auto found = std::ranges::find(pairings, pairingID, &Pairing::pairingID);
        return found == pairings.end() ? nullptr : &*found;
    }

    void note(std::string_view name, const Pairing& pairing) {
        appendKeeping(eventsKept, events, Event{lastEvent() + 1, std::string(name), pairing, compatibilityState()});
    }

    void makeOnlyActive(Pairing& pairing) {
        for (Pairing& each : pairings) each.active = &each == &pairing;
    }

    void activate(Pairing& pairing) {
        if (pairing.active) return;
        makeOnlyActive(pairing);
        note(ZUDudiveDodoziDazazereDeviceDidBecomeActive, pairing);
    }

    // A phone always has an active watch, unless all are archived.
    void fillActivePlace() {
        if (std::ranges::any_of(pairings, &Pairing::active)) return;
        const auto inUse = [](const Pairing& each) { return each.peerIsWatch && !each.archived; };
        Pairing* const before = activeBefore ? find(*activeBefore) : nullptr;
        if (before && inUse(*before)) return activate(*before);
        if (const auto newest = std::find_if(pairings.rbegin(), pairings.rend(), inUse); newest != pairings.rend())
            activate(*newest);
    }
};

Book::Book(const Device& device, Registry stored, Task changed, Task failed)
    : device_(device), registry_(std::move(stored)), failed_(std::move(failed)) {
    removeOldFolders();
    undoUnfinished();
    changed_ = std::move(changed);
}

void Book::undoUnfinished() {
    for (const Pairing& pairing : std::vector(registry_.pairings))
        if (!pairing.paired()) std::ignore = end(pairing.pairingID, Origin::here);
}

const Pairing* Book::find(const Uuid& pairingID) const {
    const auto found = std::ranges::find(registry_.pairings, pairingID, &Pairing::pairingID);
    return found == registry_.pairings.end() ? nullptr : &*found;
}

Result<void> Book::begin(const Uuid& pairingID, const ether::DeviceInfo& peer) {
    if (registry_.pairings.size() >= pairingsMax) return posixError(posix::noSpace, "there are too many pairings");
    if (find(pairingID)) return posixError(posix::exists, "the pairing ID is in use");
    TRY(makeFolders(storesFolder(device_) / pairingID.text()));

    Draft draft{registry_};
    for (const Pairing& each : draft.pairings)
        if (each.active) draft.activeBefore = each.pairingID;
    Pairing& listed = draft.pairings.emplace_back(
        Pairing{.pairingID = pairingID, .peer = peer.id, .peerIsWatch = peer.deviceClass == "watch"});
    describe(listed, peer);
    draft.makeOnlyActive(listed);
    draft.note(ZUDudiveDodoziDazazereDeviceDidBeginPairingNotification, listed);
    draft.note(ZUDudiveDodoziDazazereStatusDidChange, listed);
    return store(std::move(draft));
}

Result<void> Book::advance(const Uuid& pairingID, Stage stage) {
    return change(pairingID, [&](Draft& draft, Pairing& pairing) {
        pairing.stage = stage;
        if (stage == Stage::configuring)
            draft.note(ZUDudiveDodoziDazazereDeviceDidEnterCompatibilityStateNotification, pairing);
        if (stage != Stage::paired) return;
        draft.activeBefore.reset();
        for (const std::string_view name :
             {ZUDudiveDodoziDazazereDeviceDidPairNotification, ZUDudiveDodoziDazazereStatusDidChange,
              ZUDudiveDodoziDazazereDeviceDidEnterCompatibilityStateNotification,
              ZUDudiveDodoziDazazereDeviceDidBecomeActive})
            draft.note(name, pairing);
    });
}

Result<void> Book::end(const Uuid& pairingID, Origin origin) {
    // Programs may still be clearing up in the data folder. The note keeps it until the device restarts.
    std::ignore = makeFolders(folderNote(pairingID.text()));
    return change(pairingID, [&](Draft& draft, Pairing& listed) {
        const Pairing pairing = listed;
        std::erase(draft.pairings, pairing);
        // Before the phone commits, the peer cannot be paired, and undoes its side by itself.
        if (origin == Origin::here && pairing.stage >= Stage::committing)
            appendKeeping(endedKept, draft.ended, pairing);
        draft.note(pairing.paired() ? ZUDudiveDodoziDazazereDeviceDidUnpairNotification
                                    : ZUDudiveDodoziDazazereDeviceDidFailToPairNotification,
                   pairing);
        draft.note(ZUDudiveDodoziDazazereStatusDidChange, pairing);
        draft.fillActivePlace();
        if (!pairing.paired()) draft.activeBefore.reset();
    });
}

Result<void> Book::peerKnowsOfEnd(const Uuid& pairingID) {
    Registry draft = registry_;
    if (!std::erase_if(draft.ended, [&](const Pairing& each) { return each.pairingID == pairingID; })) return {};
    return store(std::move(draft));
}

Result<void> Book::activate(const Uuid& pairingID) {
    return change(pairingID, [](Draft& draft, Pairing& pairing) {
        pairing.archived = false;
        draft.activate(pairing);
    });
}

Result<void> Book::setArchived(const Uuid& pairingID, bool archived) {
    return change(pairingID, [&](Draft& draft, Pairing& pairing) {
        if (std::exchange(pairing.archived, archived) == archived) return;
        if (archived) pairing.active = false;
        draft.note(ZUDudiveDodoziDazazereStatusDidChange, pairing);
        draft.fillActivePlace();
    });
}

Result<void> Book::describePeer(const Uuid& pairingID, const ether::DeviceInfo& peer) {
    return change(pairingID, [&](Draft&, Pairing& pairing) { describe(pairing, peer); });
}

Result<void> Book::followPhone(const Uuid& pairingID, bool active) {
    return change(pairingID, [&](Draft& draft, Pairing& pairing) {
        if (pairing.peerIsWatch || !pairing.paired() || pairing.active == active) return;
        if (active) return draft.activate(pairing);
        pairing.active = false;
        draft.note(ZUDudiveDodoziDazazereStatusDidChange, pairing);
    });
}

Result<void> Book::change(const Uuid& pairingID, const std::function<void(Draft&, Pairing&)>& edit) {
    Draft draft{registry_};
    Pairing* const pairing = draft.find(pairingID);
    if (!pairing) return posixError(posix::noSuchFile, "there is no such pairing");
    edit(draft, *pairing);
    if (draft.pairings == registry_.pairings) return {};
    return store(std::move(draft));
}

Result<void> Book::store(Registry registry) {
    if (const Error error = writeRegistry(device_, registry).error()) {
        bookLog.error("### Cannot write the pairing registry: %@", error);
        failed_();
        return error;
    }
    registry_ = std::move(registry);
    if (changed_) changed_();
    NotifyName(changedName).post();
    return {};
}

Path Book::folderNote(const Path& name) const { return device_.runFolder() / "ended-pairings" / name; }

void Book::removeOldFolders() const {
    std::error_code ignored;
    std::vector<Path> old;
    for (const auto& entry : std::filesystem::directory_iterator(storesFolder(device_), ignored)) {
        const Path name = entry.path().filename();
        const std::optional<Uuid> pairingID = Uuid::parse(name.native());
        if (pairingID && !find(*pairingID) && !std::filesystem::exists(folderNote(name), ignored))
            old.push_back(entry.path());
    }
    for (const Path& folder : old) std::filesystem::remove_all(folder, ignored);
}

}  // namespace pairing
