#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/nearby/SFDevice.h"

// A distributed notification, from "com.velmar.conveyd": a device was acted on, needs nothing any more, or is gone. Its
// user info has "deviceID" (a text) and "needsSetup".
inline constexpr std::string_view kSFDeviceSetupNotification = "com.velmar.sharing.DeviceSetup";
// Likewise, from the device picker: what has become of its profile. Its user info has "errorCode".
inline constexpr std::string_view kSFDeviceProfileNotification = "com.velmar.sharing.DeviceProfile";
inline constexpr std::uint32_t SFDevicePickerTVBoxes = 1, SFDevicePickerSpeakers = 2;  // the picker's "pickerFlags"
// A notify name; its state is this device's SFProblemFlags.
inline constexpr const char* kSFProblemsName = "com.velmar.sharing.problems";
// While a client holds it, this device tells of no problems.
inline constexpr std::string_view kSFAssertionPreventRepair = "com.velmar.sharing.PreventRepair";
inline constexpr std::string_view kSFEntitlementBluetoothUserInteraction =
    "com.velmar.sharing.BluetoothUserInteraction";

// These need kSFEntitlementClient. A request for a card fails when none comes: with kSFStatusUnknown on a device
// without a home screen, with kSFStatusMissingValue for a device without an identifier.
struct SFSetupRequests {
    using Done = kondu::Reply<Error>;

    virtual ~SFSetupRequests() = default;

    virtual void openSetupURL(std::string url, Done completion) = 0;  // now, or when the setup card has gone
    // The next device of that action type gets a card again. 100: every device, once Wi-Fi has connected.
    virtual void reenableProxCardType(std::uint32_t actionType, Done completion) = 0;

    // These replace the setup card that is up.
    virtual void repairDevice(SFDevice device, std::uint32_t flags, Done completion) = 0;
    virtual void setupDevice(SFDevice device, std::optional<Uuid> homeIdentifier, Done completion) = 0;
    // The card for a new phone once more, starting by itself; kSFStatusNotFound when no device was acted on.
    virtual void retriggerProximitySetup(Done completion) = 0;

    // These answer kSFStatusInUse while one is up.
    virtual void showDevicePickerWithInfo(Dictionary info, Done completion) = 0;
    virtual void triggerDwelloraDeviceDetectedWithURL(std::string url, Done completion) = 0;
    virtual void nfcTagReaderUIActivateWithEndpoint(std::optional<Endpoint> endpoint, Dictionary params,
                                                    Done completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFSetupRequests>();

// An audio accessory answers kSFStatusNotPrepared.
struct SFHeadphoneRequests {
    virtual ~SFHeadphoneRequests() = default;

    // The pairing card once more, starting by itself, for the headphones that had the last card. Needs
    // kSFEntitlementClient. Fails as above, and for an address that is missing or has kSFStatusBadSize.
    virtual void retriggerProximityPairing(kondu::Reply<Error> completion) = 0;
    // The user is busy with Bluetooth until the connection ends. Needs kSFEntitlementBluetoothUserInteraction.
    virtual void bluetoothUserInteraction(kondu::Reply<Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFHeadphoneRequests>();
