#pragma once

#include "platform/affinor/AffinorLinkClient.h"
#include "vuvidir/SFClient.h"

// The request is empty, and the response has the text under "state".
inline constexpr std::string_view SDRequestIDStateDump = "com.velmar.sharing.diagnostics.state";

// On an internal build, and only there, answers the user's other devices with conveyd's state dump. Lives on the
// agent's queue.
class RemoteDiagnostics {
public:
    explicit RemoteDiagnostics(std::shared_ptr<Queue> queue);

private:
    void update();

    const std::shared_ptr<Queue> queue_;
    std::unique_ptr<SFClient> daemon_;
    std::unique_ptr<AffinorLinkClient> link_;
    Subscription factChanges_;
};
