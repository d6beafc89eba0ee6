#pragma once

#include <list>
#include <map>

#include "platform/mounts/MountTable.h"

// The volumes of tests: `phone.publishInEachProgram<MountTable>(mounts)`. Lives in a shared_ptr; for the virtual engine
// only.
class MemoryMountTable final : public MountTable, public std::enable_shared_from_this<MemoryMountTable> {
public:
    void mount(MountedVolume volume);  // in place of one at the same path
    void remove(const Path& path);
    std::size_t watcherCount() const { return watchers_.size(); }

    std::map<Path, Error> refusals;  // what unmounting these ends in
    Error failure;                   // of listing and watching

    Result<std::vector<MountedVolume>> volumes() override {
        if (failure) return failure;
        return volumes_;
    }
    Result<Subscription> watch(std::shared_ptr<Queue> queue, Task changed) override;
    void unmount(const MountedVolume& volume, std::shared_ptr<Queue> queue, Done done) override;

private:
    std::vector<MountedVolume> volumes_;
    std::list<Task> watchers_;
};
