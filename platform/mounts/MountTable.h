#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Files.h"

struct MountedVolume {
    Path path;
    std::string remountURL;  // empty unless it lies on a server
    bool isOptical = false;
    bool isServedByProcess = false;  // FUSE

    bool operator==(const MountedVolume&) const = default;
};

// The volumes that are mounted on this computer. Listing and watching never touch a volume, so a server that has fallen
// silent holds nobody up. For any queue; what a call answers is destroyed on the queue given to it.
class MountTable {
public:
    using Done = std::function<void(Error)>;

    static constexpr Duration unmountLimit = 30s;

    // The one published in the program (a test's MemoryMountTable), else the real one.
    static std::shared_ptr<MountTable> current();

    virtual ~MountTable() = default;

    // Without those that another volume hides: each is what its path leads to.
    virtual Result<std::vector<MountedVolume>> volumes() = 0;

    // The handler comes after mounts and unmounts; quick changes may merge.
    virtual Result<Subscription> watch(std::shared_ptr<Queue> queue, Task changed) = 0;

    // Neither lazy nor forced. Answers once and later; usual errors are "busy", "not permitted" and "timed out".
    virtual void unmount(const MountedVolume& volume, std::shared_ptr<Queue> queue, Done done) = 0;
};
