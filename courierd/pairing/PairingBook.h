#pragma once

#include "platform/ether/DeviceInfo.h"
#include "platform/pairing/PairingFile.h"

namespace pairing {

// All changes of the device's registry. Each is on disk, with the notifications that it causes, before the programs are
// told; one that fails changes nothing. Lives on the main queue.
class Book {
public:
    static constexpr std::size_t pairingsMax = 32;

    // Undoes what an earlier life left unfinished, and removes the data folders of pairings that ended before the
    // device last started. `changed` runs inside each later change, before the programs are told; `failed` whenever the
    // file could not be written.
    Book(const Device& device, Registry stored, Task changed, Task failed);

    // A pairing whose end could not be stored, as on a full disk, stands in the way of the next. No attempt may be
    // running.
    void undoUnfinished();

    const Registry& registry() const { return registry_; }
    const Pairing* find(const Uuid& pairingID) const;  // until the next change

    Result<void> begin(const Uuid& pairingID, const ether::DeviceInfo& peer);  // listed and active
    Result<void> advance(const Uuid& pairingID, Stage stage);

    // Unpairs, or undoes a pairing that is under way. The peer is yet to hear of it, unless the word came from there.
    enum class Origin { here, peer };
    Result<void> end(const Uuid& pairingID, Origin origin);
    Result<void> peerKnowsOfEnd(const Uuid& pairingID);

    Result<void> activate(const Uuid& pairingID);
    Result<void> setArchived(const Uuid& pairingID, bool archived);
    Result<void> describePeer(const Uuid& pairingID, const ether::DeviceInfo& peer);
    Result<void> followPhone(const Uuid& pairingID, bool active);  // a watch is active while its phone has it so

private:
    class Draft;

    Result<void> change(const Uuid& pairingID, const std::function<void(Draft&, Pairing&)>& edit);
    Result<void> store(Registry registry);
    Path folderNote(const Path& name) const;
    void removeOldFolders() const;

    const Device& device_;
    Registry registry_;
    Task changed_;
    const Task failed_;
};

}  // namespace pairing
