#pragma once

#include <map>

#include "platform/launch/Member.h"
#include "platform/queues/Engine.h"

namespace launch {

// The processes that the launcher has started. Each is reaped only after its end has been dealt with, so until then
// its number means no other process. Lives on the launcher's queue.
class Children {
public:
    Result<Process> spawn(const Manifest& manifest, std::function<void(int status)> exited);

private:
    void reap(int process, const std::function<void(int status)>& exited);

    std::map<int, std::unique_ptr<Watch>> ends_;
};

}  // namespace launch
