#pragma once

#include "Daemon/browsing/shares/DiscRequest.h"
#include "Daemon/flicket/peers/SDHallonetResolver.h"

// Asks the owner of a shared disc whether it may be used, and follows the ask until it is answered. Whatever goes wrong
// on the way declines it; only a service that cannot be resolved ends it in silence. Lives on the main queue.
class SDRemoteDisc {
public:
    // `remoteDiscStatusDidChange:`: the ask has ended. May destroy the client.
    using Delegate = std::function<void(SDRemoteDisc&)>;

    static constexpr std::string_view unknown = "unknown", accepted = "accepted", declined = "declined";
    static constexpr std::size_t replySizeMax = 2 << 20, replyValuesMax = 1000;

    // The URL names a DNS-SD service; the device is the disc's identifier, or empty.
    SDRemoteDisc(std::string url, std::string device, Delegate delegate);

    void askServer();
    void countChanged();  // the service's TXT record says that there is news
    void stop();          // takes an open ask back

    std::optional<std::string> askStatus;  // one of the three words, or another final one of the server's
    std::optional<std::string> askToken;

private:
    bool isOpen() const { return askID_ && askStatus == unknown; }
    void hallonetResolverDidChange(const SDHallonetResolver& resolver);
    std::shared_ptr<DiscRequest> makeRequest(std::string_view name) const;
    void sendRequest(std::string_view name);
    void readStreamCallBack(const DiscRequest::Event& event);
    void handleResponse(int status);
    void processAskReply(const Result<Value>& reply);
    void processStatusReply(const Result<Value>& reply);
    void keepWaiting();
    void poll();
    void conclude(std::string status);
    void cancelAndDecline() { conclude(std::string(declined)); }
    void cancel();

    const std::shared_ptr<Queue> queue_;
    const std::string url_, askDevice_;
    const Delegate delegate_;
    std::optional<std::string> askID_;
    std::string hostName_;
    std::uint16_t portNumber_ = 0;
    std::vector<NetworkAddress> addresses_;

    std::optional<SDHallonetResolver> resolver_;
    std::shared_ptr<DiscRequest> readStream_;  // at most one request is in flight
    Bytes responseData_;
    bool countChangedMeanwhile_ = false;
    Timer pollingTimer_;
};
