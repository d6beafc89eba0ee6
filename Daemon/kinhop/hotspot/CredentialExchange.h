#pragma once

#include "Daemon/kinhop/hotspot/HotspotPeers.h"
#include "Daemon/kinhop/hotspot/SDHotspotManager.h"

// Asks a source for its hotspot's name and password, and answers such requests by turning the own hotspot on. Lives on
// the browser's queue.
class CredentialExchange {
public:
    using Completion = SFRemoteHotspotProtocol::InfoReply;

    static constexpr Duration retrieveTimeMax = 30s;

    CredentialExchange(std::shared_ptr<Queue> queue, HotspotPeers& peers, SDHotspotManager& manager)
        : queue_(std::move(queue)), peers_(peers), manager_(manager) {}

    // A later request for the same source takes the place of one that waits, whose completion is dropped.
    void enableHotspotForDevice(const SFRemoteHotspotDevice& source, Completion completion);

    void incomingMessage(const Dictionary& message, const std::string& fromID, const QDNMessageContext& context);
    void didSend(const std::string& messageID, bool success, const Error& error);

    std::size_t recordCount() const { return outstandingRequests_.size(); }

private:
    struct SDHotspotRequestRecord {
        SFRemoteHotspotDevice remoteHotspotDevice;
        Instant startTime;
    };
    struct Waiting {
        Completion handler;
        std::optional<Timer> retrieveTimer;
    };

    Result<std::string> sendRequestToPeer(const std::string& identifier);
    Result<std::string> send(const Dictionary& message, const std::string& destination, Dictionary options);
    void answerRequest(const std::string& fromID, const std::string& peer, const std::string& requestID);
    void tetheringDidRetrieveCredentials(const std::string& peer, const Bytes* archive, const std::string& requestID);
    hotspot::Credentials read(const Bytes* archive, const std::string& peer, const std::string& requestID) const;
    void retrieveTimerFired(std::string source);
    std::size_t finish(const std::string& source, const hotspot::Credentials& outcome);

    const std::shared_ptr<Queue> queue_;
    HotspotPeers& peers_;
    SDHotspotManager& manager_;
    std::map<std::string, Waiting> waiting_;                             // by the source's Bluetooth identifier
    std::map<std::string, SDHotspotRequestRecord> outstandingRequests_;  // by the request's message identifier
    Lifetime lifetime_;
};
