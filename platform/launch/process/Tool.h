#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Files.h"

namespace launch {

// A program of the computer that the system can do without.
struct ToolRequest {
    std::string name;                                     // looked for in PATH, at each use
    std::vector<std::string> arguments;                   // no shell sees them
    int input = -1;                                       // a descriptor of ours; -1: none
    std::function<void(const std::string& line)> output;  // optional; what it writes as errors is dropped
};

// Runs the tool until it ends, the subscription ends, or this program does, also by `kill -9`; what the tool has
// started ends with it. Once the subscription has ended the tool writes nothing any more, and no callback comes. Called
// on the queue, where the callbacks come too, later. `done` gets POSIX 2 for a tool that is not installed, and POSIX 5
// for one that did not exit with 0.
Subscription runTool(ToolRequest request, std::shared_ptr<Queue> queue, std::function<void(const Error&)> done);

}  // namespace launch
