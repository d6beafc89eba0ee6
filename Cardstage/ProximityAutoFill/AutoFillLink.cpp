/*
 * Runs the discovery and the session on a work queue and brings their answers to the main queue.
 * Calls are posted in order, so a PIN that is tried after sessionStart finds the session already
 * made. Posted tasks hold the clients by shared pointer and do not touch the link, which may be
 * gone by the time they run.
 */
#include "Cardstage/ProximityAutoFill/AutoFillLink.h"

#include "platform/crypto/SecureBytes.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/SFUtilities.h"

// Both are optional so that they can be made and destroyed on the work queue, whatever thread the
// link is made on.
struct AutoFillLink::Clients {
    std::optional<SFDeviceDiscovery> deviceDiscovery;
    std::optional<SFRemoteAutoFillSession> autoFillSession;
};

AutoFillLink::AutoFillLink()
    : workQueue_(Program::current().makeQueue("com.velmar.Cardstage.ProximityAutoFill")),
      clients_(std::make_shared<Clients>()) {}

// Behind all that was asked of the session, so that an answer still leaves.
AutoFillLink::~AutoFillLink() {
    // The task takes over the link's hold on the clients, so the session and then the discovery
    // are torn down on the work queue.
    workQueue_->async([clients = std::move(clients_)] {
        if (clients->autoFillSession) proximityAutoFillLog.info("Session stop");
        clients->autoFillSession.reset();
        clients->deviceDiscovery.reset();
    });
}

template <class Handler>
auto AutoFillLink::onMainQueue(Handler handler) const {
    // Arguments are taken by value because the caller has returned by the time the main queue runs
    // the handler. The guard is checked there, at the moment of the call, and not when the answer
    // is posted.
    return [queue = Program::current().mainQueue, guarded = lifetime_.guard(std::move(handler))](auto... arguments) {
        queue->async(std::bind_front(guarded, std::move(arguments)...));
    };
}

void AutoFillLink::deviceDiscoveryStart(std::string deviceAddress) {
    constexpr std::uint32_t changeFlags = 13, discoveryFlags = 0x2010, normalScanRate = 2;
    constexpr int rssiThreshold = -60;
    proximityAutoFillLog.info("Discovery start");
    const auto _deviceFound = onMainQueue([this, deviceAddress = std::move(deviceAddress)](const SFDevice& found) {
        // An empty address matches no device, so the discovery then runs without a result. The
        // comparison is exact: the address must be spelled as SFHexStringForData spells it.
        if (deviceAddress.empty() || SFHexStringForData(found.bleDevice.bluetoothAddress()) != deviceAddress) return;
        proximityAutoFillLog.info("Found the device we were looking for! %@", found.identifier);
        device_ = found;
    });
    // Everything is captured by copy and this is not used; only the wrapped handler refers to the
    // link, behind its guard.
    workQueue_->async([=, clients = clients_, queue = workQueue_] {
        SFDeviceDiscovery& discovery = clients->deviceDiscovery.emplace();
        discovery.dispatchQueue = queue;
        discovery.changeFlags = changeFlags;
        discovery.discoveryFlags = discoveryFlags;
        discovery.setRssiThreshold(rssiThreshold);
        discovery.setScanRate(normalScanRate);
        discovery.deviceFoundHandler = _deviceFound;
        discovery.activateWithCompletion([](const Error& error) {
            error ? proximityAutoFillLog.error("### Discovery activate failed: %@", error)
                  : proximityAutoFillLog.info("Discovery activated");
        });
    });
}

void AutoFillLink::sessionStart(SFDevice peer, Handlers handlers) {
    proximityAutoFillLog.info("Session start with %@", peer.identifier);
    // The order must follow the fields of Handlers, since they are filled by position.
    handlers = {onMainQueue(handlers.promptForPIN), onMainQueue(handlers.pairingFinished),
                onMainQueue(handlers.promptForPicker), onMainQueue(handlers.completed)};
    workQueue_->async([peer, handlers, clients = clients_, queue = workQueue_] {
        SFRemoteAutoFillSession& session = clients->autoFillSession.emplace();
        session.dispatchQueue = queue;
        session.peerDevice = peer;
        session.promptForPINHandler = handlers.promptForPIN;
        session.pairingFinishedHandler = handlers.pairingFinished;
        session.promptForPickerHandler = handlers.promptForPicker;
        session.completedHandler = handlers.completed;
        session.activate();
    });
}

void AutoFillLink::_tryPIN(std::string pin) {
    proximityAutoFillLog.info("Try PIN '%@'", "*");
    workQueue_->async([clients = clients_, pin = std::move(pin)]() mutable {
        // Without a session the PIN is dropped and no handler hears of it.
        if (clients->autoFillSession) clients->autoFillSession->tryPIN(pin);
        // The lambda is mutable so that the task can overwrite its own copy of the PIN, whether it
        // was used or not.
        wipe(pin.data(), pin.size());
    });
}
