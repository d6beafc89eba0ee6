#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "Daemon/flicket/sender/SDFlicketClient.h"

// An app's request to send items to a person. It asks each of the person's devices through a client of its own, also
// those that appear while the others wait, and goes on with the first that answers. A failure is passed on only when
// no other device is left. Lives on the main queue; owned by its operation.
class SDFlicketSession final : public SenderWorker, public SDFlicketClientDelegate {
public:
    SDFlicketSession(const SFNode& person, Array items) : person_(person), items_(std::move(items)) {}

    void setProperty(const Value& value, std::string_view key) override;
    void start() override;
    bool send() override;
    void stop() override;

private:
    void flicketClient(SDFlicketClient* reporter, SFOperationEvent event, const Dictionary& results) override;
    void startProgress() override;
    void handleConversionProgress(std::shared_ptr<Progress> conversion) override;

    bool endIfForbidden();
    std::shared_ptr<SDFlicketClient> addClientForNode(const SFNode& node);
    void serversChanged();
    void removeClientAlerts(const SDFlicketClient* responseClient);

    const SFNode person_;
    const Array items_;
    Dictionary properties_;
    std::vector<std::shared_ptr<SDFlicketClient>> flicketClients_;
    SFOperationEvent lastEvent_ = kSFOperationEventNewOperation;
    SendProgress progress_;
    Subscription serversObserver_, managementObserver_;
};
