#pragma once

#include <deque>

#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiRequest.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/wifi/PeerRadio.h"

// Owns the peer-to-peer link, and gives it to one request at a time, in the order of their coming. Lives on a queue of
// its own, as long as the daemon; its public functions are for any queue.
class SDAutoUnlockWiFiManager : public std::enable_shared_from_this<SDAutoUnlockWiFiManager> {
public:
    using Request = std::shared_ptr<SDAutoUnlockWiFiRequest>;
    using RadioMaker = std::function<std::unique_ptr<wifi::PeerRadio>(std::shared_ptr<Queue>)>;

    static constexpr Duration bringUpTimeMax = 30s, rangingTimeMax = 15s;

    static std::shared_ptr<SDAutoUnlockWiFiManager> sharedManager();
    explicit SDAutoUnlockWiFiManager(RadioMaker makeRadio = wifi::PeerRadio::make);

    void start();
    void addWiFiRequest(Request request);
    void cancelWiFiRequest(Request request);

    const std::shared_ptr<Queue> queue;

private:
    enum class Link {
        offered,
        starting,
        overdue,           // still starting, but a cancellation no longer waits for it
        waitingToDisable,  // cancelled while it was starting
        failed,
        up,
    };

    struct Turn {
        Request request;
        Link link = Link::offered;
        wifi::PeerRadio::Network zplkNetwork = wifi::PeerRadio::noNetwork;
        bool rangeable = false;
    };

    template <class Event>
    auto duringThisTurn(Event event);

    wifi::PeerRadio& radio();
    void _processRequestQueue();
    void _startZPLKWithInfo(const Dictionary& info);
    void _enableRangeableIfNeeded();
    void handleNetworkStarted(wifi::PeerRadio::Network network, int error);
    void handleNetworkStoppedWithError(int error);
    void _startRanging();
    void restartZPLKTimer();
    void invalidateZPLKTimer();
    void handleZPLKTimerFired();
    void cancelCurrentRequest();
    void endCurrentRequest();
    std::string peerText() const;

    const RadioMaker makeRadio_;
    std::unique_ptr<wifi::PeerRadio> radio_;
    std::deque<Request> wifiRequestQueue_;
    std::optional<Turn> current_;
    std::optional<Timer> zplkTimer_;
};
