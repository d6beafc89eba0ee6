#include "Daemon/kinhop/KinhopTransports.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/status/Preferences.h"

namespace kinhop {

Error Transports::send(MessageType type, const Dictionary& message, const QDNService::Destinations& destinations,
                       const Uuid& identifier, Dictionary options) {
    const bool isResponse = type == keyReplyType || type == payloadReplyType;
    options.merge({{QDNSendMessageOptionUUIDKey, Bytes(identifier.bytes.begin(), identifier.bytes.end())},
                   {QDNSendMessageOptionEnforceRemoteTimeoutsKey, false},
                   {QDNSendMessageOptionLocalDeliveryKey, true}});
    if (!isAboutKeys(type)) options[QDNSendMessageOptionActivityContinuationKey] = true;
    if (!isAboutKeys(type) && type != pushType) options[QDNSendMessageOptionFireAndForgetKey] = true;

    const QDNProtobuf protobuf{protobufDataFromRequest(message).value_or(Bytes()), type, isResponse};
    return serviceFor(type).sendProtobuf(protobuf, destinations, messagePriority, options).error();
}

std::unique_ptr<AffinorLinkClient> createAffinorClientWithDestinationDevice(
    const std::optional<AffinorDevice>& device) {
    constexpr std::uint64_t bleDiscoveryFlag = 0x2;
    auto client = std::make_unique<AffinorLinkClient>();
    if (!booleanValueForPreference("KinvaleAffinorDisableBLEDiscovery", false))
        client->controlFlags |= bleDiscoveryFlag;
    if (booleanValueForPreference("KinvaleAffinorForceL2CAP", false))
        client->controlFlags |= AffinorControlFlagForceBLE;
    if (device) client->setDestinationDevice(*device);
    kinhop_log.notice("%{public}s creating client: %@", __func__, client);
    return client;
}

std::optional<QDNDevice> qdnDeviceWithUniqueID(std::string_view uniqueID, const QDNService& service) {
    for (QDNDevice& device : service.devices())
        if (device.uniqueIDOverride == uniqueID) return std::move(device);
    return {};
}

std::string uniqueIDsOf(const std::vector<QDNDevice>& devices) { return listOf(devices, &QDNDevice::uniqueIDOverride); }

}  // namespace kinhop
