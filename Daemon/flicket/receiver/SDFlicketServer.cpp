#include "Daemon/flicket/receiver/SDFlicketServer.h"

#include "Daemon/browsing/SDServerBrowser.h"
#include "Daemon/core/SDNetworkOperation.h"
#include "Daemon/flicket/receiver/SDFlicketConnection.h"
#include "Daemon/flicket/receiver/SDFlicketInformation.h"
#include "Daemon/flicket/receiver/SDFlicketPublisher.h"
#include "Daemon/flicket/receiver/ServedConnections.h"
#include "Daemon/flicket/receiver/WakeScanner.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/http/HttpServer.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/values/Archive.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view filewellBundleID = "com.velmar.filewell";
constexpr Duration delayBehindStatusOperation = 2s, idleLimit = 20s, rescanDelay = 15s;
constexpr std::uint16_t anyPort = 0;
constexpr std::size_t connectionsOfAnAddressMax = 32;
// Browsers forget a withdrawn service after a second. To them one that is back earlier was never gone: they would go on
// listing a device that hides from them now, or not ask again for the name of one that shows itself.
constexpr Duration unpublishedMin = 1s;

}  // namespace

struct SDFlicketServer::CurrentServer {
    const SDFlicketServer* serving = nullptr;
    Instant mayPublishAt;
};

SDFlicketServer::SDFlicketServer()
    : queue_(Program::current().mainQueue),
      monitor_(SDStatusMonitor::sharedMonitor()),
      current_(Program::current().shared<CurrentServer>()),
      screenOn_(monitor_->screenOn()),
      discoverableMode_(monitor_->discoverableMode()),
      zplkTimer_(queue_, [this] { idleTimeout(); }),
      bluetoothTimer_(queue_, [this] { updateServerState(); }) {
    observeDevice();
    flicket_log.notice("Flicket server initialized");
}

SDFlicketServer::~SDFlicketServer() { stop(); }

void SDFlicketServer::observeDevice() {
    const auto center = NotificationCenter::current();
    const auto observe = [&](std::string_view name, Task handler) {
        observers_.push_back(center->observeOn(queue_, name, [handler](const Notification&) { handler(); }));
    };
    observe(kStatusKeyBagFirstUnlock, [this] {
        flicket_log.notice("Device first unlock");
        updateServerState();
    });
    observe(kStatusScreenStateChanged, [this] {
        screenOn_ = monitor_->screenOn();
        flicket_log.notice("Screen turned %{public}@", screenOn_ ? "on" : "off");
        updateServerState();
    });
    observe(kStatusDiscoverableModeChanged, [this] {
        discoverableMode_ = monitor_->discoverableMode();
        flicket_log.notice("Discoverable mode changed to %{public}@", discoverableMode_);
        restart();
    });
    observe(kStatusVelmarIDAccountInfoChanged, [this] {
        flicket_log.notice("Velmar ID account info changed");
        restart();
    });
    observe(kStatusVelmarIDChanged, [this] {
        flicket_log.notice("Velmar ID account changed");
        restart();
    });
    // Nobody who has heard the old name would ask for the new one.
    observe(kStatusComputerNameChanged, [this] {
        flicket_log.notice("Computer name changed");
        restart();
    });
    observe(kBrowsingFlicketStatusChanged, [this] {
        if (monitor_->showMeInTunnelhop()) restart();
    });
    for (const auto name : {kStatusWirelessAutoriaChanged, kStatusWirelessModeChanged, kStatusWirelessPowerChanged,
                            kStatusBluetoothPowerChanged})
        observe(name, [this] { reportInformation(); });
    observers_.push_back(center->observeOn(queue_, kFlicketUnpublished,
                                           [this](const Notification& note) { flicketUnpublished(note.object); }));
}

bool SDFlicketServer::isForFilewell() const { return clientBundleID == filewellBundleID; }

bool SDFlicketServer::browsingKeepsServerUp() const {
    return monitor_->showMeInTunnelhop() && SDServerBrowser::sharedBrowser()->isFlicketEnabled();
}

void SDFlicketServer::start() {
    queue_->assertCurrent();
    if (isForFilewell()) {
        monitor_->setFilewellServer(std::static_pointer_cast<SDFlicketServer>(shared_from_this()));
        information_ = std::make_shared<SDFlicketInformation>();
        information_->setDelegate(
            [this](SFOperationEvent event, const Dictionary& table) { notifyDelegate(event, table); });
        return information_->start();
    }
    flicket_log.notice("Flicket server started");
    const Task evaluate = lifetime_.guard([this] { updateServerState(); });
    if (gStatusOperationCount() > 0)
        queue_->after(delayBehindStatusOperation, evaluate);
    else
        queue_->async(evaluate);
}

void SDFlicketServer::stop() {
    if (const auto information = std::exchange(information_, nullptr)) {
        if (monitor_->filewellServer().get() == this) monitor_->setFilewellServer(nullptr);
        information->stop();
    }
    if (const auto since = std::exchange(startTime_, std::nullopt))
        logTimeSpentInFlicket(toSeconds(queue_->engine.now() - *since));
    if (server_) {
        flicket_log.notice("Invalidated Flicket server");
        server_.reset();
        handleTerminalCallBack();
    }
    stopScanning();
    cancelTimers();
}

void SDFlicketServer::restart() {
    if (isForFilewell()) return;
    stop();
    updateServerState();
}

void SDFlicketServer::updateServerState() {
    if (isForFilewell()) return;
    if (!hasDelegate()) return flicket_log.error("Flicket updateServerState with nil delegate");

    const bool contactsOnly = discoverableMode_ == kSFOperationDiscoverableModeContactsOnly;
    const bool discoverable = contactsOnly || discoverableMode_ == kSFOperationDiscoverableModeEveryone;
    const bool unlockedOnce = monitor_->deviceWasUnlockedOnce();
    if (!discoverable || !screenOn_ || !unlockedOnce) {
        flicket_log.notice("Scanning mode off: console=%d, discoverable=%d, screenOn=%d, unlockedOnce=%d",
                           monitor_->currentConsoleUser(), discoverable, screenOn_, unlockedOnce);
        return stop();
    }

    contactsOnly_ = contactsOnly;
    if (monitor_->enableDemoMode() || browsingKeepsServerUp()) {
        flicket_log.notice("Auto-trigger server");
        return startServer();
    }
    startScanning();
    flicket_log.notice("Scanning mode %{public}@", contactsOnly ? "Contacts Only" : "Everyone");
}

void SDFlicketServer::flicketUnpublished(const void* server) {
    if (server != this && !current_->serving && hasDelegate() && screenOn_ && !isForFilewell()) start();
}

void SDFlicketServer::reportInformation() {
    if (startTime_) notifyDelegate(kSFOperationEventInformation, radioInformation());
}

void SDFlicketServer::startScanning() {
    if (proximity_ || connectionCount_ > 0)
        return flicket_log.notice("BTLE scanning not starting: proximity=%d, count=%ld", proximity_ != nullptr,
                                  connectionCount_);
    flicket_log.notice("BTLE scanning started");
    logPowerEvent(kSDPowerEventBluetoothScanning, kSDPowerStateStart);
    proximity_ = std::make_unique<WakeScanner>([this](ByteView hashes) { heardSender(hashes); });
}

void SDFlicketServer::stopScanning() {
    if (!proximity_) return;
    flicket_log.notice("BTLE scanning stopped");
    logPowerEvent(kSDPowerEventBluetoothScanning, kSDPowerStateStop);
    proximity_.reset();
}

void SDFlicketServer::heardSender(ByteView hashes) {
    if (contactsOnly_) {
        if (!monitor_->contactsContainsShortHashes(hashes)) return;
        flicket_log.notice("Hashes %@ exist in contacts", toHex(hashes));
    }
    stopScanning();
    startTimers();
    startServer();
}

void SDFlicketServer::startTimers() {
    if (connectionCount_ > 0) return;
    zplkTimer_.arm(idleLimit);
    bluetoothTimer_.arm(rescanDelay);
}

void SDFlicketServer::cancelTimers() {
    zplkTimer_.cancel();
    bluetoothTimer_.cancel();
}

void SDFlicketServer::idleTimeout() {
    // In demo mode the service would only vanish and return, and so bring every browser to probe it again.
    if (monitor_->enableDemoMode() && publisher_) return;
    flicket_log.notice("Flicket server idle timeout");
    restart();
}

void SDFlicketServer::startServer() {
    if (server_) return;
    startTime_ = queue_->engine.now();
    queue_->async(lifetime_.guard([this] { startHTTPServer(kFlicketPort); }));
}

void SDFlicketServer::startHTTPServer(std::uint16_t port) {
    if (current_->serving || !startTime_) return;
    current_->serving = this;

    HttpServerOptions options{.port = port, .identity = monitor_->copyMyVelmarIDSecIdentity()};
    options.connectionsOfAnAddressMax = connectionsOfAnAddressMax;
    if (!options.identity) flicket_log.notice("Flicket using self-signed certificate");
    if (!disableZPLK() && !monitor_->enableDemoMode() && !monitor_->registerAllInterfaces())
        options.interface = zplkInterfaceName;

    // A connection outlives its server, and must hear of its end all the same.
    const auto closed = [count = Task(lifetime_.guard([this] { didCloseConnection(); }))](auto connection) {
        flicket_log.notice("Closed Flicket connection %p", connection.get());
        if (const auto receiver = getFlicketConnection(*connection)) receiver->didCloseConnection();
        count();
    };
    server_ = std::make_unique<HttpServer>(
        std::move(options), HttpServerEvents{.opened = [this](auto opened) { didOpenConnection(std::move(opened)); },
                                             .closed = closed,
                                             .error = [this, port](Error error) { didReceiveError(error, port); }});
    const auto portNumber = server_->port();
    if (!portNumber) return flicket_log.error("SDFlicketServer::_kHTTPServerServicePort is NULL");

    flicket_log.notice("Flicket server enabled on port %@", *portNumber);
    logPowerEvent(kSDPowerEventHallonetAdvertise, kSDPowerStateStart);
    publisher_ = std::make_unique<SDFlicketPublisher>(*portNumber, [this] { reportInformation(); });
    publisher_->start(current_->mayPublishAt - queue_->engine.now());
}

void SDFlicketServer::didReceiveError(const Error& error, std::uint16_t requestedPort) {
    flicket_log.error("Flicket server didReceiveError %@", error);
    handleTerminalCallBack();
    if (error.is(httpServerErrorDomain, httpServerError::portTaken) && requestedPort == kFlicketPort) {
        flicket_log.notice("Trying again with random port number");
        return startHTTPServer(anyPort);
    }
    zplkTimer_.arm(idleLimit);  // to begin anew, for what was short may be there again
    notifyDelegate(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(error)}});
}

void SDFlicketServer::handleTerminalCallBack() {
    flicket_log.notice("Flicket server invalidation complete");
    if (std::exchange(publisher_, nullptr)) {
        logPowerEvent(kSDPowerEventHallonetAdvertise, kSDPowerStateStop);
        current_->mayPublishAt = queue_->engine.now() + unpublishedMin;
    }
    if (current_->serving != this) return;
    current_->serving = nullptr;
    queue_->async([server = this] { NotificationCenter::current()->post(kFlicketUnpublished, server); });
    queue_->async(lifetime_.guard([this] { updateServerState(); }));
}

void SDFlicketServer::didOpenConnection(std::shared_ptr<HttpServerConnection> connection) {
    flicket_log.notice("New Flicket connection %p", connection.get());
    ++connectionCount_;
    cancelTimers();

    const auto incoming = std::make_shared<IncomingConnection>();
    incoming->connection = std::move(connection);
    const auto filewell = std::static_pointer_cast<SDFlicketServer>(monitor_->filewellServer());
    (filewell ? *filewell : *this)
        .notifyDelegate(kSFOperationEventNewOperation, {{kSFOperationContactsOnlyKey, contactsOnly_},
                                                        {kSFOperationHTTPServerConnectionKey, incoming}});
}

void SDFlicketServer::didCloseConnection() {
    --connectionCount_;
    if (!browsingKeepsServerUp()) startTimers();
}

void SDFlicketServer::logPowerEvent(const char* subevent, const char* state) const {
    logFlicketPowerEvent(subevent, state, clientBundleID.empty() ? std::nullopt : std::optional(clientBundleID),
                         clientPid);
}

std::string SDFlicketServer::description() const {
    constexpr std::size_t labelWidth = 37;
    std::string text = "FlicketServer\n--------------\n";
    const auto line = [&](std::string label, std::string_view value) {
        label.resize(labelWidth, ' ');
        text.append(label).append(value).append("\n");
    };
    const auto flag = [&](std::string label, bool value) { line(std::move(label), value ? "yes" : "no"); };
    const auto port = server_ ? server_->port() : std::nullopt;

    line("Discoverable mode:", discoverableMode_);
    flag("Screen On:", screenOn_);
    flag("Discoverable by contacts only:", discoverableMode_ == kSFOperationDiscoverableModeContactsOnly);
    flag("Discoverable by everyone:", discoverableMode_ == kSFOperationDiscoverableModeEveryone);
    flag("Unlocked once:", monitor_->deviceWasUnlockedOnce());
    flag("Legacy mode enabled:", monitor_->legacyModeEnabled());
    line("Port Number:", port ? std::to_string(*port) : "none");
    flag("Veilwave object:", proximity_ != nullptr);
    if (proximity_) {
        const auto& hashes = proximity_->discoveredHashes();
        line("Veilwave state:", radioStateName(proximity_->state()));
        line("Discovered hashes count:", std::to_string(hashes.size()));
        if (!hashes.empty()) line("Discovered hashes:", join({hashes.begin(), hashes.end()}, ", "));
    }
    flag("HTTP Server:", server_ != nullptr);
    if (server_ && startTime_) {
        line("HTTP Server up time:", formatText("%.0f s", toSeconds(queue_->engine.now() - *startTime_)));
        line("HTTP Server connections:", std::to_string(connectionCount_));
    }
    return text;
}
