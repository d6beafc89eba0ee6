#include "Daemon/nearby/UnlockLinks.h"

#include "Daemon/nearby/LinkNotifications.h"
#include "Daemon/nearby/NearbyLog.h"
#include "platform/values/RecordFields.h"

namespace {

constexpr nearby::Connections::Client unlockClient = 0;

}  // namespace

std::optional<SFBLEDevice> bleDeviceIn(const Notification& notification, std::string_view key) {
    const Dictionary* fields = notification.userInfo.find<Dictionary>(key);
    return fields ? std::optional(recordFields::decode<SFBLEDevice>(*fields)) : std::nullopt;
}

UnlockLinks::UnlockLinks(nearby::Connections& connections, KnownDevices& knownDevices, const void* poster)
    : connections_(connections), knownDevices_(knownDevices), poster_(poster) {
    using nearby::LinkInfo;
    connections.setFrameHandler(nearby::frameType::autoUnlock,
                                [this](const LinkInfo& link, const nearby::Frame& frame) {
                                    post(SDNearbyAgentNotificationUnlockBLEDataReceived,
                                         {{SDNearbyAgentNotificationInfoKeyBLEDevice, deviceOf(link)},
                                          {SDNearbyAgentNotificationInfoKeyBLEData, frame.payload}});
                                });
    const auto connected = [this](const LinkInfo& link) {
        post(SFBluetoothNotificationNameConnected,
             {{SFBluetoothNotificationKeyPeerDevice, deviceOf(link)},
              {SFBluetoothNotificationKeyConnectStart, link.connectStart.since1970 - Date::referenceSince1970},
              {SFBluetoothNotificationKeyConnectTime, toSeconds(link.connectTime)}});
    };
    const auto disconnected = [this](const LinkInfo& link, const Error&) {
        post(SFBluetoothNotificationNameDisconnected, {{SFBluetoothNotificationKeyPeerDevice, deviceOf(link)}});
    };
    linkChanges_ = connections.observe({.connected = connected, .disconnected = disconnected});
}

UnlockLinks::~UnlockLinks() {
    connections_.setFrameHandler(nearby::frameType::autoUnlock, [](auto&, auto&) {});
}

void UnlockLinks::start(const Uuid& peer, bool encrypted) {
    const auto secrecy = encrypted ? nearby::Secrecy::required : nearby::Secrecy::plain;
    if (const Error error = connections_.addClient(peer, unlockClient, secrecy).error())
        gLogCategory_SDNearbyAgent.error("### Cannot start an unlock connection with %@: %@", peer, error);
}

void UnlockLinks::stop(const Uuid& peer) { connections_.removeClient(peer, unlockClient); }

void UnlockLinks::send(Bytes data, const Uuid& peer, nearby::Connections::Completion completion) {
    connections_.send(peer, unlockClient, {nearby::frameType::autoUnlock, std::move(data)}, std::move(completion));
}

Value UnlockLinks::deviceOf(const nearby::LinkInfo& link) const {
    const bool paired = link.encrypted || knownDevices_.ownOrPaired(link.peer);
    return recordFields::encode(SFBLEDevice{.identifier = link.peer, .paired = paired, .encrypted = link.encrypted});
}

void UnlockLinks::post(std::string_view name, Dictionary userInfo) const {
    NotificationCenter::current()->post(name, poster_, std::move(userInfo));
}
