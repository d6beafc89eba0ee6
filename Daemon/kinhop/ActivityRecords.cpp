#include "Daemon/kinhop/ActivityRecords.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "platform/log/TracePoint.h"

namespace {

constexpr SDActivityRequestRecord::Kind keyRequestKind{
    kinhop::keyRequestID,
    kinhop::keyRequestType,
    "EncryptionKey",
    "Failed to find device to request encryption key from",
    "Cannot send Kinhop encryption key request %@ via Affinor as we found no devices in %@",
    "Encryption key request %@ with xid %@ via Affinor (%{public}s) failed with error %@",
    "Received a new Kinhop encryption key from \"%@\" via Affinor (%{public}s) with requestIdentifier %@, xid %@",
    "Encryption key: No device found for identifier %@ (Devices: %@)",
    "Sending encryption key request to single of multiple possible destinations."};

constexpr SDActivityRequestRecord::Kind payloadRequestKind{
    kinhop::payloadRequestID,
    kinhop::payloadRequestType,
    "Request",
    "Failed to find device to request activity payload from",
    "Cannot send Kinhop payload request %@ via Affinor as we found no devices in %@",
    "Kinhop payload request %@ with xid %@ via Affinor (%{public}s) failed with error %@",
    "Received Kinhop payload reply from \"%@\" via Affinor (%{public}s) with requestIdentifier %@, xid %@",
    "No device found for identifier %@ (Devices: %@)",
    "Sending kinhop payload request via QDN to single of multiple possible destinations."};

}  // namespace

std::string SDActivityRequestRecord::commonDescription() const {
    return (linkClient ? formatText("linkClient: <%@>, ", linkClient) : "") +
           formatText(
               "message/requestIdentifier:%@, deviceIdentifier:%@, requestCreated:%@, hasCompletionHandler:%@, "
               "_timeoutTimer:%@, error:%@",
               requestIdentifier, deviceIdentifier, requestCreatedDate, kinhop::yesOrNo(completionHandler != nullptr),
               timeoutTimer && timeoutTimer->armed() ? "armed" : "(null)", error);
}

SDActivityEncryptionKeyRequestRecord::SDActivityEncryptionKeyRequestRecord()
    : SDActivityRequestRecord(keyRequestKind) {}

std::string SDActivityEncryptionKeyRequestRecord::description() const {
    return formatText("<%@: %p, previousKeyIdentifier:%@, %@>", "SDActivityEncryptionKeyRequestRecord", this,
                      previousKeyIdentifier, commonDescription());
}

void SDActivityEncryptionKeyRequestRecord::logSendingOnLink(const AffinorDevice& device, std::int64_t timeout) const {
    kinhop_log.notice("Requesting Encryption key via Affinor from \"%@\" %@ with message GUID: %@ and timeout: %d",
                      device.name, deviceIdentifier, requestIdentifier, timeout);
    kinhop_log.debug("Sending encryption key request via Affinor %@", *this);
}

void SDActivityEncryptionKeyRequestRecord::logSendingOverQDN(const QDNDevice& device, double timeout,
                                                             const std::string&) const {
    kinhop_log.notice("Requesting Encryption key via QDN from \"%@\" %@ with message GUID: %@ and timeout: %f",
                      device.name, deviceIdentifier, requestIdentifier, timeout);
    kinhop_log.debug("Sending encryption key request via QDN %@", *this);
}

SDActivityPayloadRequestRecord::SDActivityPayloadRequestRecord() : SDActivityRequestRecord(payloadRequestKind) {}

std::string SDActivityPayloadRequestRecord::description() const {
    return formatText("<%@: %p, advertisementPayload:%@, command:%@, %@>", "SDActivityPayloadRequestRecord", this,
                      SFHexStringForData(advertisementPayload), command, commonDescription());
}

void SDActivityPayloadRequestRecord::logSendingOnLink(const AffinorDevice&, std::int64_t timeout) const {
    kinhop_log.notice("Requesting Kinhop payload via Affinor for %@ with message GUID: %@ and timeout: %d",
                      SFHexStringForData(advertisementPayload), requestIdentifier, timeout);
    kinhop_log.debug("Sending payload request via Affinor %@", *this);
}

void SDActivityPayloadRequestRecord::logSendingOverQDN(const QDNDevice&, double, const std::string& destination) const {
    constexpr std::uint32_t payloadRequestSentTrace = 1;
    kinhop_log.notice("Requesting Kinhop payload via QDN for %@ with message GUID: %@ and timeout: %d",
                      SFHexStringForData(advertisementPayload), requestIdentifier, timeoutTimeInterval);
    kinhop_log.debug("Sending payload request via QDN %@ to %@", *this, destination);
    tracePoint(payloadRequestSentTrace);
}

std::string SDActivityPayloadReplyRecord::description() const {
    return formatText(
        "<%@: %p, messageIdentifier:%@, requestIdentifier:%@, activityIdentifier:%@, deviceIdentifier:%@>",
        "SDActivityPayloadReplyRecord", this, messageIdentifier, requestIdentifier, activityIdentifier,
        deviceIdentifier);
}
