#pragma once

#include <map>

#include "platform/ether/Layout.h"
#include "platform/ether/LineMessages.h"
#include "platform/ether/Storage.h"
#include "platform/queues/Backoff.h"

namespace etherd {

// Keeps the Layout: who is there, and what lies between them. All of it but the things and who runs is stored.
// Lives on the main queue.
class Directory {
public:
    // So that the whole layout fits one answer.
    static constexpr std::size_t residentsMax = 128, pairingsMax = 32, descriptionSizeMax = 4096;

    struct Handlers {
        Task changed;
        std::function<void(const ether::DeviceID&)> forgotten;  // before the `changed` that goes with it
    };

    Directory(std::shared_ptr<Queue> queue, const ether::Storage& storage, Handlers handlers);

    // Until this succeeds, whoever is missing in the layout may be there all the same. What a damaged file has held is
    // lost, and the devices say it again.
    Result<void> check();
    const ether::Layout& layout() const { return layout_; }
    bool wasForgotten(const ether::DeviceID& device) const;

    // A device runs from its first line's enter() to its last line's leave().
    Result<void> enter(const ether::Hello& hello);
    Result<void> describe(const ether::Hello& hello);
    void leave(const ether::DeviceID& device);
    void setPairings(const ether::DeviceID& device, std::vector<ether::Pairing> pairings);

    Result<void> setDistance(const ether::Distance& distance);
    Result<void> cut(const ether::Cut& cut);
    Result<void> join(const ether::DeviceID& first, const ether::DeviceID& second);
    Result<void> forget(const ether::DeviceID& device);

private:
    Result<void> load();
    void commit();
    Result<void> change(const Task& edit, const ether::DeviceID& forgotten = {});
    Result<void> store();
    Bytes lastingContent() const;
    ether::Resident* find(const ether::DeviceID& device);
    Result<void> checkKnown(const ether::DeviceID& first, const ether::DeviceID& second) const;
    void claimNumber(ether::Resident& claimant);
    void grantFreeNumbers();  // to running devices whose claim was refused

    const Handlers handlers_;
    const ether::Storage& storage_;
    std::optional<sql::Database> database_;  // none while it cannot be read
    Backoff retry_;
    Bytes stored_;
    ether::Layout layout_;
    std::vector<ether::DeviceID> forgotten_;  // the latest, so that their peers can be told
    std::map<ether::DeviceID, int> lineCounts_;
};

}  // namespace etherd
