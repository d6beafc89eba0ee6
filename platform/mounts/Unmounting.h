#pragma once

#include <mutex>

#include "platform/mounts/MountTable.h"

// Takes one volume off, on a worker: by the system call, and where this user may not make it, by the system's program
// that lets users unmount what they have mounted. It keeps itself alive, and answers on its queue.
class Unmounting : public std::enable_shared_from_this<Unmounting> {
public:
    Unmounting(MountedVolume volume, std::shared_ptr<Queue> queue, MountTable::Done done)
        : volume_(std::move(volume)), queue_(std::move(queue)), done_(std::move(done)) {}

    void start();

private:
    Error unmount();
    Error runHelper(const Path& program, std::vector<std::string> arguments);
    void giveUp();
    void finish(const Error& error);

    const MountedVolume volume_;
    const std::shared_ptr<Queue> queue_;
    MountTable::Done done_;
    Queue::Delayed limit_ = 0;

    std::mutex mutex_;
    Descriptor helper_;  // its process, once it runs
};
