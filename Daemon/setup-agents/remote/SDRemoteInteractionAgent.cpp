#include "Daemon/setup-agents/remote/SDRemoteInteractionAgent.h"

#include "Daemon/setup-agents/PreferenceReader.h"
#include "Daemon/setup-agents/remote/ControlMessages.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"

namespace {
constexpr Duration keyboardTestDelay = 4s;
}  // namespace

std::shared_ptr<SDRemoteInteractionAgent> SDRemoteInteractionAgent::sharedAgent() {
    return Program::current().shared<SDRemoteInteractionAgent>();
}

void SDRemoteInteractionAgent::activate(const std::shared_ptr<Queue>& queue) {
    interactionLog.info("Activate");
    queue_ = queue;
    lockChanges_ = NotificationCenter::current()->observeOn(queue, kStatusUILockStatusChanged, [](auto&) {
        interactionLog.warning("UI lock status changed to %{public}s",
                               SDStatusMonitor::sharedMonitor()->deviceUIUnlocked() ? "unlocked" : "locked");
    });
    prefsChanged();
}

void SDRemoteInteractionAgent::invalidate() {
    interactionLog.info("Invalidate");
    lockChanges_.cancel();
    sessions_.clear();
    client_.reset();
    server_.reset();
}

void SDRemoteInteractionAgent::prefsChanged() {
    queue_->assertCurrent();
    const PreferenceReader reader{interactionLog};
    reader.read(clientEnabled_, "riClientEnabled", !SFIsDeviceSonvale(), "Client enabled");
    reader.read(settings_.peers.cloudPairedOnly, "rdEvavePairedOnly", true, "Cloud paired only");
    reader.read(serverEnabled_, "riServerEnabled", false, "Server enabled");
    reader.store(settings_.rssiThreshold, SDNearbyAgent::sharedNearbyAgent()->bleProximityRSSIThreshold("kb"),
                 "RSSI threshold");
    update();
}

void SDRemoteInteractionAgent::update() {
    if (!serverEnabled_)
        server_.reset();
    else if (!server_)
        server_.emplace(queue_, settings_.peers);

    if (!clientEnabled_ && sessions_.empty()) return client_.reset();
    if (client_) return client_->update();
    notificationManager_ = SDNotificationManager::sharedManager();
    notificationManager_->activate();
    client_.emplace(queue_, settings_, *notificationManager_);
}

void SDRemoteInteractionAgent::setPreventNotifications(bool prevents) {
    PreferenceReader{interactionLog}.store(settings_.preventNotifications, prevents, "Prevent notifications");
}

Result<void> SDRemoteInteractionAgent::sessionStart(KeyboardSession& session) {
    queue_->assertCurrent();
    interactionLog.info("Session start");
    if (!session.peerDevice) return SFStatusError(kSFStatusParameter);
    sessions_.insert(&session);
    update();
    const auto updateNotification = [manager = notificationManager_, peer = *session.peerDevice](const auto& news) {
        manager->tvKeyboardUpdate(peer, news);
    };
    session.remoteTextEventHandler = updateNotification;
    session.textSessionDidBegin = updateNotification;
    session.activate();
    return {};
}

void SDRemoteInteractionAgent::sessionStop(KeyboardSession& session) {
    interactionLog.info("Session stop");
    if (sessions_.erase(&session) && !queue_->program.ended()) update();
}

void SDRemoteInteractionAgent::testKeyboardPost(std::string_view argument) {
    interactionLog.warning("Testing keyboard post");
    const std::uint32_t action = argument == "-autofill" ? SFDeviceActionRemoteAutoFill : SFDeviceActionNone;
    if (notificationManager_) notificationManager_->tvKeyboardPostIfNeeded({.deviceActionType = action});
}

void SDRemoteInteractionAgent::testKeyboardPostThenUpdate() {
    interactionLog.warning("Testing keyboard post then update");
    if (notificationManager_) notificationManager_->tvKeyboardPostIfNeeded({.name = "postAndUpdate"});
}

void SDRemoteInteractionAgent::testKeyboardRemove() {
    interactionLog.warning("Testing keyboard remove");
    if (notificationManager_) notificationManager_->tvKeyboardRemove({});
}

void SDRemoteInteractionAgent::testKeyboardUpdate() {
    interactionLog.warning("Testing keyboard update");
    const SFRemoteTextSessionInfo info{{.title = "Kinvale Keyboard"}};
    if (notificationManager_) notificationManager_->tvKeyboardUpdate({}, info);
}

void SDRemoteInteractionAgent::testWithDelay(Task test) {
    queue_->after(keyboardTestDelay, lifetime_.guard(std::move(test)));
}

std::string SDRemoteInteractionAgent::state(StateLevel) {
    const std::vector<SFDevice> devices = client_ ? client_->devices() : std::vector<SFDevice>();
    std::string text = "-- SDRemoteInteractionAgent --\n";
    text += formatText("Server: %@\n", server_ ? server_->description() : "off");
    text += formatText("Client: %@, %ld NeedsKeyboard, Disabled no, %ld RSSI threshold\n", client_ ? "RIA" : "off",
                       devices.size(), settings_.rssiThreshold);
    text += formatText("Notifications: %@\n", notificationManager_ ? notificationManager_->description() : "off");
    text += formatText("Sessions: %ld\n", sessions_.size());
    for (const SFDevice& device : devices) text += formatText("    Found device: %@\n", device);
    return text;
}
