#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/ether/DirectoryMessages.h"

namespace etherd {

// Tells each device of its own and paired ones, and lets people see and change the layout.
class DirectoryService final : public Service {
public:
    explicit DirectoryService(Neighbourhood& neighbourhood) : directory_(neighbourhood.directory) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override { watchers_.erase(caller.number); }
    void layoutChanged() override;

private:
    struct Watcher {
        Caller* caller;
        std::vector<DeviceID> remembered;
        std::optional<ether::directory::Peers> told;
    };

    std::optional<Result<void>> carryOut(const Frame& request);
    void tell(Watcher& watcher) const;

    Directory& directory_;
    std::map<std::uint64_t, Watcher> watchers_;
};

}  // namespace etherd
