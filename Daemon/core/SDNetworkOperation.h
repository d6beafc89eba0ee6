#pragma once

#include "Daemon/core/OperationWorkers.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Error.h"

class SDNetworkOperation;

struct SDNetworkOperationDelegate {
    virtual ~SDNetworkOperationDelegate() = default;
    // May invalidate and release the operation.
    virtual void networkOperation(SDNetworkOperation& operation, SFOperationEvent event, const Dictionary& results) = 0;
};

// How many status workers the running program has. On the main queue only.
int gStatusOperationCount();

// One operation of beaming or browsing: a kind and a table of properties. When resumed it builds the worker for its
// kind and passes the worker's events on. Lives on the main queue, in a shared_ptr, and keeps the daemon from being
// ended for idleness.
class SDNetworkOperation : public std::enable_shared_from_this<SDNetworkOperation> {
public:
    explicit SDNetworkOperation(std::string_view kind);
    ~SDNetworkOperation();

    // The receiver operation for a listener's kSFOperationEventNewOperation, not yet resumed, with a new session
    // identifier that is also its objectKey. nullptr when the results hold no connection.
    static std::shared_ptr<SDNetworkOperation> receiverForNewConnection(const Dictionary& results);

    void setProperty(Value value, std::string_view key);  // null removes
    Value copyPropertyForKey(std::string_view key) const;

    // A sender sends again at each further resume. A receiver is built, then scheduled, then accepted. Any other kind
    // stops its worker and begins anew.
    void resume();
    void invalidate();  // stops and drops the worker

    std::string description() const;  // of a listener's server; else empty

    const std::string kind;
    std::string objectKey;                  // its name in its owner's tables
    std::optional<kondu::Peer> connection;  // the client for whom it runs
    std::weak_ptr<SDNetworkOperationDelegate> delegate;

private:
    struct StatusCount;
    friend int gStatusOperationCount();

    void resumeSender();
    void resumeListener();
    void resumeReceiver();
    void buildReceiver();
    void acceptTransfer(ReceiverWorker& receiver);
    void resumeSettings(const OperationWorkers::Factory<SettingsWorker>& factory);
    void resumeStatus();
    void resumeLogger();
    void resumeNodeWorker(const OperationWorkers::Factory<NodeWorker, SFNodeRef>& factory);

    void adopt(std::shared_ptr<OperationWorker> worker);
    void notifyClient(SFOperationEvent event, const Dictionary& results);
    void notifyClientWithError(Error error);
    void notifyClientWithPosixError(posix::Code code);

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<const OperationWorkers> factories_;
    const std::shared_ptr<StatusCount> statusCount_;
    const Subscription transaction_;
    Dictionary properties_;
    std::shared_ptr<OperationWorker> worker_;
    bool connectionScheduled_ = false;
};
