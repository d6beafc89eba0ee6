#pragma once

#include <atomic>
#include <mutex>

#include "platform/queues/Queue.h"
#include "platform/values/Error.h"
#include "platform/wifi/Ranging.h"

class SDAutoUnlockWiFiManager;

struct SDAutoUnlockRangingPeer {
    wifi::RangingPeer rangingPeerObject;
    Bytes macAddressData;
};

// One session's wish for the peer-to-peer link, and for ranging over it. Make it with make_shared, fill in its fields,
// activate it, and invalidate it in the end; it is never used again. Its functions are for any queue of the daemon.
//
// Handlers come on the link manager's queue, in the order of their events, and must not wait for another queue.
class SDAutoUnlockWiFiRequest : public std::enable_shared_from_this<SDAutoUnlockWiFiRequest> {
public:
    using StartHandler = std::function<void(bool start)>;  // for any queue; false ends the request at once

    SDAutoUnlockWiFiRequest();  // with the shared manager
    explicit SDAutoUnlockWiFiRequest(const std::shared_ptr<SDAutoUnlockWiFiManager>& manager);

    // Only the first call counts. The completion is only for a failure: link information or the first handler is
    // missing.
    void activateWithCompletion(const std::function<void(const Error&)>& completion);

    // When it returns no handler begins any more but the invalidation handler, which runs once.
    void invalidate();

    // These may also be called later. A responder needs its peer before it lets the link start.
    void setRangingPeer(SDAutoUnlockRangingPeer peer);
    void setInvalidationHandler(Task handler);

    // They are there when the ranging-completed handler runs.
    wifi::RangingResults wifiRangingResults() const;
    Error wifiRangingError() const;

    const std::string identifier;

    std::optional<Dictionary> zplkInfo;
    bool rangingIntiator = false;                             // it measures; else it is measured
    std::function<void(StartHandler)> queueAvailableHandler;  // the link is free for this request
    std::function<void(int error)> zplkStartedHandler;
    std::function<void(bool found)> peerFoundHandler;  // this and the next two: for an initiator
    Task rangingStartedHandler;
    std::function<void(const wifi::RangingResults&, const Error&)> rangingCompletedHandler;

private:
    friend class SDAutoUnlockWiFiManager;

    std::optional<SDAutoUnlockRangingPeer> rangingPeer() const;
    void completeRanging(const wifi::RangingResults& results, const Error& error);
    void _invalidate();

    template <class Handler, class... Arguments>
    void tell(const Handler& handler, const Arguments&... arguments) {
        if (handler && !invalidateCalled_) handler(arguments...);
    }

    const std::weak_ptr<SDAutoUnlockWiFiManager> manager_;
    const std::shared_ptr<Queue> queue_;
    std::atomic<bool> activateCalled_ = false, invalidateCalled_ = false;

    mutable std::mutex mutex_;
    std::optional<SDAutoUnlockRangingPeer> rangingPeer_;
    Task invalidationHandler_;
    wifi::RangingResults wifiRangingResults_;
    Error wifiRangingError_;
};
