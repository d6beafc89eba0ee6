#pragma once

#include "platform/affinor/AffinorFileTransferSession.h"
#include "vuvidir/SFService.h"

// The other end of SFSystemSession. It takes profiles from any device that is near. Lives on the main queue.
class SFSystemService {
public:
    // Gets each profile when it is whole. Its error goes to the sender.
    using Keep = std::function<Result<void>(const Bytes& profile)>;

    explicit SFSystemService(Keep keep);

    void activateWithCompletion(SFService::Completion completion) { service_.activateWithCompletion(completion); }

private:
    AffinorFileTransferSession& transferOf(std::uint64_t sessionID);

    const Keep keep_;
    SFService service_;
    std::map<std::uint64_t, AffinorFileTransferSession> transfers_;  // by session
};
