#pragma once

#include "Daemon/flicket/peers/PeerProber.h"
#include "Daemon/flicket/peers/PeerValidation.h"
#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "platform/queues/Timer.h"

// Finds out who the receivers of one browse are: probes each, checks its record, looks up its account, and gives its
// node the names by which it becomes visible. Whoever is no contact's is probed again from time to time. Lives on the
// main queue; destroying it ends all probes and lookups.
class PeerIdentifier {
public:
    struct Owner {
        // Asked before a node is changed: a list made meanwhile would keep a copy of the half-named node.
        std::function<SFNodeList()> listedNodes;
        std::function<void(const SFNode&)> discovered;  // a receiver has told its name
        Task nodesChanged;                              // may destroy the identifier
    };

    explicit PeerIdentifier(Owner owner) : owner_(std::move(owner)) {}

    void startFlicketRequestForNode(const SFNodeRef& node);  // unless it is identified, or being probed
    void endFlicketRequest(const std::string& realName);
    // Nobody listens where this receiver is announced: hides it.
    void treatAsGone(const SFNodeRef& node);

    void contactsChanged(const SFNodeList& nodes);

private:
    void flicketClient(const SFNodeRef& node, SFOperationEvent event, const Dictionary& results,
                       const CertificateChain& trust);
    void probeEnded(const SFNodeRef& node);
    void judgeAnswer(const SFNodeRef& node, const Dictionary& results, const CertificateChain& trust);
    void takeAnswer(const SFNodeRef& node, const Dictionary& results, const JudgedPeer& peer);
    void startIdentityQueryForNode(const SFNodeRef& node);
    void handleIdentity(SFNode& node, const std::string& emailOrPhone,
                        const Result<SDVelmarIDVerifiedIdentity>& identity);

    const Owner owner_;
    std::map<std::string, Subscription> flicketRequests_;  // until the answer is judged; these two by real name
    std::map<std::string, Timer> retries_;                 // of all who are no contact's and not being probed
    Lifetime identityQueries_;
};
