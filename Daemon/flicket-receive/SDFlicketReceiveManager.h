#pragma once

#include "Daemon/flicket-receive/SDFlicketTransferManager.h"
#include "Daemon/flicket/receiver/SDFlicketListener.h"

// The receiving side behind the wire: owns the listener and the receiver operations that it yields, turns their events
// into calls on the transfer manager, and carries the user's answer back. Lives on the main queue, in a shared_ptr,
// for as long as the daemon runs.
class SDFlicketReceiveManager final : public SDFlicketListenerDelegate,
                                      public SDNetworkOperationDelegate,
                                      public SDFlicketAlertManagerDelegate,
                                      public std::enable_shared_from_this<SDFlicketReceiveManager> {
public:
    // Where transfers come from besides the listener. Each is optional, gets the transfer manager at every start, and
    // runs for as long as what it answers is kept.
    struct OtherSources {
        using Start = std::function<Subscription(std::shared_ptr<SDFlicketAlertManager>)>;
        Start lessonet;
        Start fakeTransfers;  // on internal builds in debug mode only
    };

    // With the transfer-observer service open, but not yet started.
    static std::shared_ptr<SDFlicketReceiveManager> make(OtherSources sources = {},
                                                         std::vector<HandlerRow> handlers = handlerTable());
    ~SDFlicketReceiveManager() override;

    void start();
    void stop();  // transfers that have begun go on
    std::string description() const;

private:
    SDFlicketReceiveManager(OtherSources sources, std::vector<HandlerRow> handlers);

    void didReceiveNewRequest(SDFlicketListener&, std::shared_ptr<SDNetworkOperation> operation) override;
    void informationDidChange(SDFlicketListener&, const Dictionary&) override {}
    void didReceiveError(SDFlicketListener&, const Error& error) override;

    void networkOperation(SDNetworkOperation& operation, SFOperationEvent event, const Dictionary& results) override;
    void operationProgressed(const std::string& recordID, const Dictionary& results);
    void operationFailed(const std::string& recordID, const Dictionary& results);
    void endOperation(const std::string& recordID);

    void acceptingTransferWithRecordID(const std::string& recordID, const std::optional<std::string>& destinationURL,
                                       ExtractImagesFromStirpics extract) override;
    void cancelingTransferWithRecordID(const std::string& recordID, SFFlicketTransferFailureReason) override;

    const OtherSources sources_;
    const std::shared_ptr<SDFlicketTransferManager> transferManager_;
    std::map<std::string, std::shared_ptr<SDNetworkOperation>> transferIdentifierToNetworkOperation_;
    std::shared_ptr<SDFlicketListener> listener_;
    Subscription lessonetTransferManager_, fakeTransfers_;
};
