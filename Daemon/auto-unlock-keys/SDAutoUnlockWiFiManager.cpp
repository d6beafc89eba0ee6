#include "Daemon/auto-unlock-keys/SDAutoUnlockWiFiManager.h"

#include <algorithm>

#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/log/TracePoint.h"
#include "platform/queues/Program.h"
#include "platform/wifi/LinkInformation.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::uint32_t rangingStartedTrace = 0x0128;
constexpr int noSuchDeviceError = 19;

// A request without a peer gets one that nobody answers for.
SDAutoUnlockRangingPeer orNobody(const std::optional<SDAutoUnlockRangingPeer>& peer) {
    return peer.value_or(SDAutoUnlockRangingPeer());
}

}  // namespace

std::shared_ptr<SDAutoUnlockWiFiManager> SDAutoUnlockWiFiManager::sharedManager() {
    return Program::current().shared<SDAutoUnlockWiFiManager>();
}

SDAutoUnlockWiFiManager::SDAutoUnlockWiFiManager(RadioMaker makeRadio)
    : queue(Program::current().makeQueue("com.velmar.conveyd.auto-unlock.wifi-queue")),
      makeRadio_(std::move(makeRadio)) {}

// A callback that counts only while the request that is current now still is.
template <class Event>
auto SDAutoUnlockWiFiManager::duringThisTurn(Event event) {
    return weakly(this, [event, identifier = current_->request->identifier](SDAutoUnlockWiFiManager& self,
                                                                            const auto&... arguments) {
        if (self.current_ && self.current_->request->identifier == identifier) event(arguments...);
    });
}

void SDAutoUnlockWiFiManager::start() {
    queue->async(weakly(this, [](SDAutoUnlockWiFiManager& self) { self.radio(); }));
}

wifi::PeerRadio& SDAutoUnlockWiFiManager::radio() {
    if (!radio_) {
        auto_unlock_log.notice("Creating ranging manager");
        radio_ = makeRadio_(queue);
        auto_unlock_log.notice("Created ranging manager %{public}@", flagText(radio_ != nullptr));
    }
    return *radio_;
}

void SDAutoUnlockWiFiManager::addWiFiRequest(Request request) {
    queue->async(weakly(this, [request = std::move(request)](SDAutoUnlockWiFiManager& self) {
        if (request->invalidateCalled_ || std::ranges::count(self.wifiRequestQueue_, request) > 0) return;
        self.wifiRequestQueue_.push_back(request);
        self._processRequestQueue();
    }));
}

void SDAutoUnlockWiFiManager::cancelWiFiRequest(Request request) {
    queue->async(weakly(this, [request = std::move(request)](SDAutoUnlockWiFiManager& self) {
        std::erase(self.wifiRequestQueue_, request);
        request->_invalidate();
        if (self.current_ && self.current_->request == request) self.cancelCurrentRequest();
    }));
}

void SDAutoUnlockWiFiManager::_processRequestQueue() {
    if (current_) return auto_unlock_log.notice("Already processing request");
    if (wifiRequestQueue_.empty()) return;
    const Request request = wifiRequestQueue_.front();
    wifiRequestQueue_.pop_front();
    current_ = Turn{request};

    const auto decided = duringThisTurn([this](bool start) {
        if (!start) return endCurrentRequest();
        if (current_->link == Link::offered && !current_->request->invalidateCalled_)
            _startZPLKWithInfo(*current_->request->zplkInfo);
    });
    request->tell(request->queueAvailableHandler,
                  [queue = queue, decided](bool start) { queue->async(std::bind_front(decided, start)); });
}

void SDAutoUnlockWiFiManager::_startZPLKWithInfo(const Dictionary& info) {
    auto_unlock_log.notice("Starting ZPLK %@", info);
    int refusal = noSuchDeviceError;
    if (SDStatusMonitor::sharedMonitor()->zplkDevice()) {
        refusal = radio().ZPLKDeviceStartNetwork(
            info, {.started = duringThisTurn([this](auto network, int error) { handleNetworkStarted(network, error); }),
                   .lost = duringThisTurn([this](int error) { handleNetworkStoppedWithError(error); })});
        if (refusal) auto_unlock_log.error("Error starting ZPLK %d", refusal);
    } else {
        auto_unlock_log.error("No ZPLK interface");
    }

    current_->link = refusal ? Link::failed : Link::starting;
    if (refusal) return current_->request->tell(current_->request->zplkStartedHandler, refusal);
    _enableRangeableIfNeeded();
    restartZPLKTimer();
}

void SDAutoUnlockWiFiManager::_enableRangeableIfNeeded() {
    if (current_->request->rangingIntiator) return;
    auto_unlock_log.notice("startAnsweringPeers (manager: %{public}@, peers: %@)", flagText(true), peerText());
    radio().startAnsweringPeers(orNobody(current_->request->rangingPeer()).rangingPeerObject);
    current_->rangeable = true;
}

void SDAutoUnlockWiFiManager::handleNetworkStarted(wifi::PeerRadio::Network network, int error) {
    auto_unlock_log.notice("ZPLK network started %@ error %d", network, error);
    if (current_->link == Link::up || current_->link == Link::failed) return;
    invalidateZPLKTimer();
    current_->zplkNetwork = network;
    if (!error && network == wifi::PeerRadio::noNetwork) error = posix::inputOutput;
    if (error) auto_unlock_log.error("ZPLK bring up failed (error: %ld)", error);
    if (current_->link == Link::waitingToDisable) return endCurrentRequest();

    current_->link = error ? Link::failed : Link::up;
    SDAutoUnlockWiFiRequest& request = *current_->request;
    request.tell(request.zplkStartedHandler, error);
    if (error || !request.rangingIntiator) return;
    request.tell(request.peerFoundHandler, true);
    request.tell(request.rangingStartedHandler);
    if (!request.invalidateCalled_) _startRanging();
}

void SDAutoUnlockWiFiManager::handleNetworkStoppedWithError(int error) {
    auto_unlock_log.notice("ZPLK went down. Invalidatng current request");
    auto_unlock_log.info("The link was lost with error %d", error);
    endCurrentRequest();
}

void SDAutoUnlockWiFiManager::_startRanging() {
    auto_unlock_log.notice("Starting ranging (manager: %{public}@, peers: %@)", flagText(true), peerText());
    radio().measurePeers(orNobody(current_->request->rangingPeer()).rangingPeerObject, rangingTimeMax,
                         duringThisTurn([this](const Result<wifi::RangingResults>& results) {
                             current_->request->completeRanging(results.valueOr({}), results.error());
                         }));
    tracePoint(rangingStartedTrace);
}

void SDAutoUnlockWiFiManager::restartZPLKTimer() {
    auto_unlock_log.notice("Restarting ZPLK bring up timer");
    zplkTimer_.emplace(queue, duringThisTurn([this] { handleZPLKTimerFired(); })).arm(bringUpTimeMax);
}

void SDAutoUnlockWiFiManager::invalidateZPLKTimer() {
    auto_unlock_log.notice("Invalidating ZPLK bring up timer");
    zplkTimer_.reset();
}

void SDAutoUnlockWiFiManager::handleZPLKTimerFired() {
    auto_unlock_log.notice("ZPLK bring up timer fired");
    if (current_->link != Link::waitingToDisable) {
        current_->link = Link::overdue;
        return;
    }
    auto_unlock_log.notice("Disabling ranging and zplk for timer");
    endCurrentRequest();
}

void SDAutoUnlockWiFiManager::cancelCurrentRequest() {
    if (current_->link != Link::starting) return endCurrentRequest();
    auto_unlock_log.notice("Waiting for network before disable");
    current_->link = Link::waitingToDisable;
}

void SDAutoUnlockWiFiManager::endCurrentRequest() {
    invalidateZPLKTimer();
    if (current_->rangeable) {
        auto_unlock_log.notice("stopAnsweringPeers (manager: %{public}@, peers: %@)", flagText(true), peerText());
        radio().stopAnsweringPeers();
    }
    const Turn ended = *std::exchange(current_, std::nullopt);
    const int refusal =
        radio().ZPLKDeviceStopNetwork(ended.zplkNetwork, [](int) { auto_unlock_log.notice("ZPLK disabled"); });
    auto_unlock_log.notice("Stopping ZPLK network %@, error %d", ended.zplkNetwork, refusal);
    ended.request->_invalidate();
    _processRequestQueue();
}

// The peer's address, and never its key.
std::string SDAutoUnlockWiFiManager::peerText() const {
    return toHex(current_->request->zplkInfo->get(kZPLKMacAddressKey, Bytes()));
}
