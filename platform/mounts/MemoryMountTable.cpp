/*
 * Keeps volumes in a vector and queues a call to every watcher whenever remove runs, on which
 * mounting and unmounting both build.
 */
#include "platform/mounts/MemoryMountTable.h"

void MemoryMountTable::mount(MountedVolume volume) {
    // Also announces the new volume: remove tells the watchers even when nothing stood at the
    // path.
    remove(volume.path);
    volumes_.push_back(std::move(volume));
}

void MemoryMountTable::remove(const Path& path) {
    std::erase_if(volumes_, [&](const MountedVolume& volume) { return volume.path == path; });
    for (const Task& tell : watchers_) tell();
}

Result<Subscription> MemoryMountTable::watch(std::shared_ptr<Queue> queue, Task changed) {
    if (failure) return failure;
    const auto lifetime = std::make_shared<Lifetime>();
    const auto place = watchers_.insert(
        watchers_.end(), [queue, tell = Task(lifetime->guard(std::move(changed)))] { queue->async(tell); });
    // A list keeps this place valid while other watchers come and go.
    return Subscription([self = shared_from_this(), place, lifetime] { self->watchers_.erase(place); });
}

void MemoryMountTable::unmount(const MountedVolume& volume, std::shared_ptr<Queue> queue, Done done) {
    // An empty Error means success; a refused volume stays mounted and nobody is told.
    const Error refusal = refusals.contains(volume.path) ? refusals.at(volume.path) : Error{};
    if (!refusal) remove(volume.path);
    queue->async(std::bind_front(std::move(done), refusal));
}
