#include "Daemon/paired-unlock/SDUnlockQDNController.h"

#include <algorithm>

#include "vuvidir/Logs.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr int sendPriority = 300;

std::string_view dataClassStringForDataClass(SDUnlockSendDataClass dataClass) {
    switch (dataClass) {
        case SDUnlockSendDataClassClassD: return "SDUnlockSendDataClassClassD";
        case SDUnlockSendDataClassClassA: return "SDUnlockSendDataClassClassA";
    }
    return "Unknown";
}

Dictionary sendOptionsOf(const SDUnlockRoute& route) {
    Dictionary options{
        {QDNSendMessageOptionTimeoutKey, route.timeout ? toSeconds(*route.timeout) : QDNMaxMessageTimeout},
        {QDNSendMessageOptionEnforceRemoteTimeoutsKey, false}};
    if (!route.queueOneID.empty()) options[QDNSendMessageOptionQueueOneIdentifierKey] = route.queueOneID;
    const bool requiresBluetooth = route.option == SDUnlockSendOptionRequireBluetooth;
    if (requiresBluetooth) options[QDNSendMessageOptionRequireBluetoothKey] = true;
    if (requiresBluetooth || route.option == SDUnlockSendOptionLocalDelivery)
        options[QDNSendMessageOptionLocalDeliveryKey] = true;
    return options;
}

}  // namespace

SDUnlockQDNController::SDUnlockQDNController(SDUnlockQDNControllerDelegate& delegate)
    : delegate_(delegate), queue_(SFMainQueue()) {
    qdnService_.addDelegate(*this, queue_);
    paired_unlock_log.notice("Created kinvale.auth service %@", qdnService_.topic);
    qdnServiceClassA_.addDelegate(*this, queue_);
}

void SDUnlockQDNController::sendProtocolBufferData(Bytes data, std::uint16_t type, const SDUnlockRoute& route,
                                                   ErrorHandler errorHandler) {
    queue_->assertCurrent();
    const QDNProtobuf protobuf{std::move(data), type};
    paired_unlock_log.notice("Sending protobuf (type = %d, size = %lu, data class = %@, data = %@)", type,
                             protobuf.data.size(), dataClassStringForDataClass(route.dataClass), protobuf);
    QDNService& service = route.dataClass == SDUnlockSendDataClassClassA ? qdnServiceClassA_ : qdnService_;
    const auto identifier =
        service.sendProtobuf(protobuf, {std::string(QDNDefaultPairedDevice)}, sendPriority, sendOptionsOf(route));
    if (!identifier) {
        paired_unlock_log.error("QDN send error = %@", identifier.error());
        if (errorHandler) errorHandler(identifier.error());
        return;
    }
    paired_unlock_log.notice("Sent message with identifier = %@", *identifier);
    if (errorHandler) errorHandlers_[*identifier] = std::move(errorHandler);
}

bool SDUnlockQDNController::hasDefaultDevice() const {
    return std::ranges::any_of(qdnService_.devices(), &QDNDevice::isDefaultPairedDevice);
}

bool SDUnlockQDNController::isDefaultPairedDeviceNearby() const {
    const bool nearby = std::ranges::any_of(
        qdnService_.devices(), [](const QDNDevice& device) { return device.isDefaultPairedDevice && device.isNearby; });
    paired_unlock_log.notice("Default paired device nearby = %@", nearby);
    return nearby;
}

std::optional<QDNDevice> SDUnlockQDNController::activeDevice() const {
    for (const QDNDevice& device : qdnService_.devices())
        if (device.isActive) return device;
    return {};
}

void SDUnlockQDNController::incomingUnhandledProtobuf(QDNService& service, const Account&, const QDNProtobuf& protobuf,
                                                      const std::string& fromID, const QDNMessageContext&) {
    paired_unlock_log.notice("Incoming protobuf (type = %d, size = %u, data = %@)", protobuf.type, protobuf.data.size(),
                             protobuf);
    const auto sender = service.deviceForFromID(fromID);
    if (!sender || !sender->isDefaultPairedDevice)
        return paired_unlock_log.error("Dropping a message of %@, which is not the default paired device", fromID);
    delegate_.didReceiveProtoData(protobuf.data, protobuf.type);
}

void SDUnlockQDNController::didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                                               const Error& error, const QDNMessageContext&) {
    paired_unlock_log.notice("success = %@, identifier = %@, error = %@", success, identifier, error);
    const auto handler = errorHandlers_.extract(identifier);
    if (success) return;
    if (!handler) return paired_unlock_log.error("No error handler for message sent callback");
    handler.mapped()(error);
}

void SDUnlockQDNController::nearbyDevicesChanged(QDNService&, const Devices& devices) {
    std::vector<std::string> identifiers;
    for (const QDNDevice& device : devices) identifiers.push_back(device.uniqueID);
    paired_unlock_log.notice("nearbyDevicesChanged %@", SFCompactStringFromCollection(identifiers));
    delegate_.qdnControllerNearbyStateChanged();
}

void SDUnlockQDNController::serviceSpaceDidBecomeAvailable(QDNService&) {
    paired_unlock_log.notice("Space became avaliable");
    delegate_.qdnControllerSpaceDidBecomeAvailable();
}

void SDUnlockQDNController::didSwitchActivePairedDevice(QDNService&, const std::optional<QDNDevice>& device,
                                                        const Task& acknowledge) {
    paired_unlock_log.notice("didSwitchActivePairedDevice %@", device);
    if (acknowledge) acknowledge();
}
