#pragma once

#include "Daemon/flicket/peers/PeerProber.h"
#include "Daemon/flicket/sender/ProbeTurns.h"

// Asks receivers who they are, each with a "Discover" request on a connection of its own.
class ReceiverProber final : public PeerProber {
public:
    Subscription probe(const SFNode& node, Delegate delegate) override;

private:
    const std::shared_ptr<ProbeTurns> turns_ = std::make_shared<ProbeTurns>();
};
