#pragma once

#include "platform/crypto/Certificate.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFNode.h"

// Asks a receiver that was just found who it is, with a "Discover" request. The sending side publishes it in the
// Program; without it no receiver is ever listed. For the main queue.
struct PeerProber {
    // With kSFOperationEventFinished come the receiver's answer and the certificates that it presented, if any.
    // An error that is POSIX "connection refused", or has that among its causes, means that the receiver is gone.
    using Delegate =
        std::function<void(SFOperationEvent event, const Dictionary& results, const CertificateChain& serverTrust)>;

    virtual ~PeerProber() = default;

    // Runs until the subscription ends, which may happen inside the delegate. No event comes from inside this call.
    virtual Subscription probe(const SFNode& node, Delegate delegate) = 0;
};
