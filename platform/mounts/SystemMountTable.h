#pragma once

#include "platform/mounts/MountTable.h"

// The kernel's table. The mount options are never looked at: they may hold a password.
class SystemMountTable final : public MountTable {
public:
    explicit SystemMountTable(Path mountInfo = "/proc/self/mountinfo") : mountInfo_(std::move(mountInfo)) {}

    Result<std::vector<MountedVolume>> volumes() override;
    Result<Subscription> watch(std::shared_ptr<Queue> queue, Task changed) override;
    void unmount(const MountedVolume& volume, std::shared_ptr<Queue> queue, Done done) override;

private:
    const Path mountInfo_;
};
