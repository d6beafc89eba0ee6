#include "Daemon/kinhop/hotspot/SDHotspotBrowser.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/hotspot/SuspendedQueue.h"
#include "Daemon/metrics/DaemonMetrics.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"

using kinhop::yesOrNo;

std::shared_ptr<SDHotspotBrowser> SDHotspotBrowser::sharedBrowser() {
    return SFIsDeviceSonvale() ? nullptr : Program::current().shared<SDHotspotBrowser>();
}

SDHotspotBrowser::SDHotspotBrowser()
    : workQueue_(hotspot::suspendedQueue("com.velmar.SDHotspotBrowser-work")),
      hash_(workQueue_, {.tetheringSupported = [this] { return hotspotManager_->isTetheringSupported(); },
                         .hasPairedPeers = [this] { return !peers_.pairedPeers().empty(); },
                         .changed = [this] { restartWithNewHash(); }}) {}

void SDHotspotBrowser::published() {
    peers_.tetheringService.addDelegate(*this, workQueue_);
    addObservers();
    onQueue([](SDHotspotBrowser& self) { self.hash_.updateIDHash(); });
    hotspotManager_->start(
        weakly(this, [](auto& self) { self.onQueue(&SDHotspotBrowser::hotspotManagerTetheringSupportChanged); }));
    publishProvider<HotspotProvider>(shared_from_this());
    workQueue_->resume();
}

void SDHotspotBrowser::onQueue(std::function<void(SDHotspotBrowser&)> task) {
    workQueue_->async(weakly(this, std::move(task)));
}

void SDHotspotBrowser::addObservers() {
    const auto observe = [this](std::string_view name, Task handler) {
        observers_.push_back(NotificationCenter::current()->observeOn(workQueue_, name, [=](auto&) { handler(); }));
    };
    observe(kStatusDebugInfoRequested, [this] { debugInfoRequested(); });
    observe(kStatusVelmarIDChanged, [this] {
        tethering_log.notice("velmarIDChanged");
        hash_.updateIDHash();
    });
    observe(kStatusScreenStateChanged, [this] {
        if (SDStatusMonitor::sharedMonitor()->screenOn()) hash_.updateIDHash();
    });
    observe(SFWiFiPasswordSharingAdvertisingBegan, [this] { target_.wifiPasswordSharingChanged(true); });
    observe(SFWiFiPasswordSharingAdvertisingEnded, [this] { target_.wifiPasswordSharingChanged(false); });
}

void SDHotspotBrowser::startBrowsing(Client client) {
    if (!SDStatusMonitor::sharedMonitor()->deviceSupportsKinvale()) return;
    onQueue([client](SDHotspotBrowser& self) { self.target_.startBrowsing(client); });
}

void SDHotspotBrowser::stopBrowsing(Client client) {
    onQueue([client](SDHotspotBrowser& self) { self.target_.stopBrowsing(client); });
}

void SDHotspotBrowser::enableHotspotForDevice(SFRemoteHotspotDevice source, CredentialExchange::Completion completion) {
    onQueue([source, completion](SDHotspotBrowser& self) {
        tethering_log.notice("Enabling hotspot for device (name = %@, identifier = %@, batteryLife = %@)",
                             source.deviceName, source.deviceIdentifier, source.response().batteryLife);
        if (self.target_.isPoweredOn()) return self.exchange_.enableHotspotForDevice(source, completion);
        constexpr int notPoweredOn = 104;
        tethering_log.error("Bluetooth not powered on, cannot send request");
        completion.fail({std::string(posix::domain), notPoweredOn, "Tethering communication state is not on"});
    });
}

void SDHotspotBrowser::restartWithNewHash() {
    if (hash_.hasVelmarID()) {
        target_.restartAdvertisingTetheringRequest();
        target_.restartConsumerScanning();  // it has stopped if the account was gone for a while
        return source_.restartProducerScanning();
    }
    source_.stopAdvertisingResponse();
    target_.stopAdvertisingTetheringRequest();
    target_.stopConsumerScanning();
    source_.stopProducerScanning();
}

void SDHotspotBrowser::hotspotManagerTetheringSupportChanged() {
    const bool supported = hotspotManager_->isTetheringSupported();
    tethering_log.notice("Tethering support changed = %{public}@", yesOrNo(supported));
    if (supported) return source_.restartProducerScanning();
    source_.stopProducerScanning();
    source_.stopAdvertisingResponse();
}

void SDHotspotBrowser::devicesChanged(QDNService&, const Devices& devices) {
    tethering_log.notice("devicesChanged %@", kinhop::listOf(devices, &QDNDevice::description));
    target_.restartAdvertisingTetheringRequest();
    target_.restartConsumerScanning();
    source_.restartProducerScanning();
}

void SDHotspotBrowser::incomingMessage(QDNService& service, const Account& account, const Dictionary& message,
                                       const std::string& fromID, const QDNMessageContext& context) {
    tethering_log.notice("service = %@, account = %@, message = %{public}@, fromID = %@", service.topic, account,
                         yesOrNo(!message.empty()), fromID);
    exchange_.incomingMessage(message, fromID, context);
}

void SDHotspotBrowser::didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                                          const Error& error, const QDNMessageContext&) {
    exchange_.didSend(identifier, success, error);
}

void SDHotspotBrowser::debugInfoRequested() const {
    const unsigned networkType = SDStatusMonitor::sharedMonitor()->networkType();
    logDebugClassInfo(
        "SDHotspotBrowser",
        {formatText("IDHash:%u", hash_.IDHash()), formatText("Has Velmar ID:%@", yesOrNo(hash_.hasVelmarID())),
         formatText("Persistent Timer:%@", hash_.nextCrossover()),
         formatText("Power Assertion ID:%u", source_.powerAssertionID()),
         formatText("Tethering available:%@", yesOrNo(hotspotManager_->isTetheringSupported())),
         formatText("Current Network Type:%@", SFHotspotNetworkTypeString(networkType)),
         formatText("Source advertising for response:%@", yesOrNo(source_.isAdvertising())),
         formatText("Source scanning for requests:%@", yesOrNo(source_.isScanning())),
         formatText("Target advertising request:%@", yesOrNo(target_.isAdvertising())),
         formatText("Target scanning for responses:%@", yesOrNo(target_.isScanning())),
         formatText("Current cloud paired peers:%@", kinhop::commaSeparated(peers_.pairedPeers())),
         formatText("Current tethering source peers:%@", kinhop::commaSeparated(peers_.tetheringPeers())),
         formatText("Outstanding requests:%d", exchange_.recordCount())});
}
