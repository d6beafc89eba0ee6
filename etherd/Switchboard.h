#pragma once

#include <list>

#include "etherd/Neighbourhood.h"

namespace etherd {

// Takes the lines of all programs, learns whose each one is, and hands its frames to the services. Lives on the main
// queue.
class Switchboard {
public:
    static constexpr std::size_t channelsPerLineMax = 1024;

    Switchboard(std::shared_ptr<Queue> queue, Device& device, const Path& stateFolder, Task emptied = {});

    void join(std::unique_ptr<Stream> stream);
    bool empty() const { return members_.empty(); }

    Neighbourhood neighbourhood;

private:
    struct Member {
        std::shared_ptr<ether::FrameStream> line;
        std::optional<DeviceID> device;  // from its hello on; empty for an onlooker
        ether::Hello said;               // the last one
        std::map<std::pair<ServiceID, std::uint32_t>, Caller> callers;
    };

    Result<void> handle(Member& member, const Frame& frame);
    Result<void> greet(Member& member, ether::Hello hello);
    void drop(std::list<Member>::iterator member);

    const Task emptied_;
    std::list<Member> members_;
    std::uint64_t lastCaller_ = 0;
};

}  // namespace etherd
