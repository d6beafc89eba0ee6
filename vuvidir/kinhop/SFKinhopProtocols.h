/*
 * Declares both directions of the two hand-over services: for each, a protocol that the client
 * calls and a client interface that is called back. An advertisement carries only a short payload,
 * which a scanner receives together with the device it came from. To get the activity itself, the
 * scanner sends that payload back with the device's identifier, and the advertising side is asked
 * for the full payload that belongs to it.
 */
#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/kinhop/SFActivityAdvertisement.h"

// The two services of hand-over. Both also answer SDKonduDaemonProtocol, and ask for no entitlement.

inline constexpr std::string_view kSFActivityAdvertisingService = "com.velmar.sharing.kinhop.advertising";
inline constexpr std::string_view kSFActivityScanningService = "com.velmar.sharing.kinhop.scanning";

struct SFActivityAdvertiserProtocol {
    virtual ~SFActivityAdvertiserProtocol() = default;
    // Without a payload the activity is closed.
    virtual void advertiseAdvertisementPayload(std::optional<Bytes> payload, std::optional<Dictionary> options,
                                               kondu::Reply<Error> handler) = 0;
    // The text is optional apart from the error, so a reply can lack both, and a caller should
    // check the text even when no error came.
    virtual void loginIDWithOptions(std::optional<Dictionary> options,
                                    kondu::Reply<std::optional<std::string>, Error> handler) = 0;
    virtual void peerForUUID(std::string bluetoothID, kondu::Reply<std::optional<SFPeerDevice>, Error> handler) = 0;
    virtual void pairedSFPeerDevicesWithOptions(std::optional<Dictionary> options,
                                                kondu::Reply<std::vector<SFPeerDevice>, Error> handler) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFActivityAdvertiserProtocol>();

// Only the request for a payload must be implemented, as it needs an answer; the other two are
// notices with empty bodies that a client may leave alone.
struct SFActivityAdvertiserClient {
    // The activity's identifier, and its payload.
    using PayloadReply = kondu::Reply<std::optional<Uuid>, std::optional<Bytes>, Error>;

    virtual ~SFActivityAdvertiserClient() = default;
    virtual void pairedDevicesChanged(std::vector<SFPeerDevice> /*devices*/) {}
    // The answer goes through the handler rather than a return value, so it may be given later.
    // The requesting device is optional, so an implementation must cope without it.
    virtual void activityPayloadForAdvertisementPayload(Bytes advertisementPayload, std::optional<std::string> command,
                                                        std::optional<SFPeerDevice> requestedBy,
                                                        PayloadReply handler) = 0;
    virtual void didSendPayloadForActivityIdentifier(std::optional<Uuid> /*activity*/,
                                                     std::optional<SFPeerDevice> /*toDevice*/, Error) {}
};
template <>
const kondu::Interface& kondu::interfaceOf<SFActivityAdvertiserClient>();

struct SFKinvaleScannerProtocol {
    virtual ~SFKinvaleScannerProtocol() = default;
    virtual void scanForTypes(std::uint64_t types) = 0;  // SFActivityScanType; the last client's word holds for all
    // The device is named by the uniqueID of its SFPeerDevice, and the payload is the one from its
    // advertisement, not the activity's content. The content comes in the reply.
    virtual void activityPayloadFromDeviceUniqueID(std::string device, Bytes advertisementPayload,
                                                   std::optional<std::string> command, std::int64_t timeoutSeconds,
                                                   kondu::Reply<std::optional<Bytes>, Error> handler) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFKinvaleScannerProtocol>();

// Only receivedAdvertisement is required; a client that ignores devices coming and going can leave
// the rest.
struct SFKinvaleScannerClient {
    virtual ~SFKinvaleScannerClient() = default;
    virtual void foundDeviceWithDevice(SFPeerDevice) {}
    virtual void receivedAdvertisement(SFActivityAdvertisement advertisement) = 0;  // may repeat
    virtual void lostDeviceWithDevice(SFPeerDevice) {}
    virtual void pairedDevicesChanged(std::vector<SFPeerDevice> /*devices*/) {}
};
template <>
const kondu::Interface& kondu::interfaceOf<SFKinvaleScannerClient>();
