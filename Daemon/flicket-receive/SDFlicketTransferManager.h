#pragma once

#include <deque>
#include <map>

#include "Daemon/core/SDKonduDaemon.h"
#include "Daemon/flicket-receive/HandlerTable.h"
#include "Daemon/flicket-receive/SDFlicketAlertManager.h"
#include "platform/queues/Backoff.h"
#include "vuvidir/SFFlicketTransferProtocols.h"

// Keeps a record and a handler for each received transfer, from the sender's question until it is removed. Shows
// nothing itself: it tells the clients of the transfer-observer service of every change, takes the user's choice back
// from them, and tells its delegates. Lives on the main queue; owned by the receive manager.
class SDFlicketTransferManager final : public SDKonduDaemon,
                                       public SDFlicketTransferManagerProtocol,
                                       public SDFlicketAlertManager {
public:
    explicit SDFlicketTransferManager(std::vector<HandlerRow> handlers = handlerTable());

    // Goes on with what was accepted in an earlier run of the daemon. While Downloads is away it looks again and again,
    // and at each unlock: a disk may have come to a mount point that was an empty folder.
    void finishPersistedTransfers();

    void askEventForRecordID(const std::string& recordID, const Dictionary& results) override;
    void progressEventForRecordID(const std::string& recordID, const Dictionary& results) override;
    void cancelEventForRecordID(const std::string& recordID, const Dictionary& results) override;
    void errorEventForRecordID(const std::string& recordID, const Dictionary& results) override;
    void finishedEventForRecordID(const std::string& recordID, const Dictionary& results) override;
    std::shared_ptr<const SFFlicketTransfer> transferForRecordID(const std::string& recordID) const override;

    void transfer(const SFFlicketTransfer& transfer, const SFFlicketAction& actionTriggered) override;

private:
    using TransferRef = SDFlicketHandler::TransferRef;
    using HandlerRef = std::shared_ptr<SDFlicketHandler>;
    using State = SFFlicketTransferState;
    using FailureReason = SFFlicketTransferFailureReason;
    using Observer = SFFlicketTransferObserverProtocol;
    enum class Notify { no, yes };
    struct UnansweredFailure {
        TransferRef transfer;
        std::int64_t footprint;
    };

    std::string konduServiceName() const override;
    std::shared_ptr<kondu::Target> exportedInterface() override;
    const kondu::Interface& remoteObjectInterface() const override;
    bool shouldAcceptNewConnection(const ConnectionRef&) override { return true; }
    void connectionEstablished(const ConnectionRef& connection) override;
    void connectionInvalidated(const ConnectionRef& connection) override;

    TransferRef refreshedTransfer(std::string_view event, const std::string& recordID, const Dictionary& results);
    HandlerRef addTransfer(const TransferRef& transfer);
    void acceptAutomatically(const TransferRef& transfer);
    void acceptAgain(const TransferRef& transfer);

    HandlerRef determineHandlerForTransfer(const TransferRef& transfer, const AnnouncedItems& items) const;
    HandlerRef handlerForTransfer(const SFFlicketTransfer& transfer) const;
    void setHandler(const HandlerRef& handler);
    void handlerCompleted(const HandlerRef& handler, SDFlicketHandler::Outcome outcome);
    void handlerFailed(const SDFlicketHandler& handler);

    void failTransfer(const TransferRef& transfer, State state, FailureReason reason);
    void limitUnansweredFailures(const TransferRef& newest);
    void forgetUnansweredFailure(const TransferRef& transfer);
    void setTransferState(State state, const TransferRef& transfer, Notify notify);
    void observedValueChanged(SFFlicketTransfer::ObservedKey key, const TransferRef& transfer);
    void transferUserResponseUpdated(const TransferRef& transfer);
    void removeTransfer(const TransferRef& transfer);
    void notifyObserversOfUpdatedTransfer(const TransferRef& transfer);
    void notifyObserversOfRemovedTransfer(const SFFlicketTransfer& transfer);

    const std::vector<HandlerRow> handlerTable_;
    std::map<std::string, TransferRef> transferIdentifierToTransfer_;
    std::map<std::string, HandlerRef> transferIdentifierToHandler_;
    std::deque<UnansweredFailure> unansweredFailures_;  // the oldest first
    Backoff nextLook_{SFMainQueue(), [this] { finishPersistedTransfers(); }};
    Subscription lockStatus_;
};
