#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/nearby/SFDevice.h"

// Which devices a discovery reports.
enum SFDiscoveryFlags : std::uint32_t {
    SFDiscoveryNearbyInfo = 0x1,  // of own and paired devices
    SFDiscoveryAccessories = 0x2,
    SFDiscoveryPasswords = 0x10,  // the actions "Wi-Fi password" and "remote auto-fill"
    SFDiscoveryKeyboard = 0x40,
    SFDiscoveryActions = 0x1FF80,  // any of these bits: every action but "remote auto-fill"
};

// How a report differs from the device's sighting before.
enum SFDeviceChangeFlags : std::uint32_t {
    SFDeviceChangeData = 0x1,
    SFDeviceChangeTriggered = 0x2,
    SFDeviceChangeSignal = 0x4,  // every repeat counts
    SFDeviceChangeAttributes = 0x8,
    SFDeviceChangeBubble = 0x10,
};

enum SFScanRate : std::uint32_t {
    SFScanRateBackground = 1,  // as normal, but rests while the screen is off
    SFScanRateNormal = 2,      // at most one change of signal in a second
    SFScanRateHigh = 3,
    SFScanRateAggressive = 4,
};

struct SFScanSettings {
    std::optional<bluetooth::Kind> type;  // a scanner's, from anybody; without one the discovery flags choose
    std::uint32_t discoveryFlags = 0, changeFlags = 0, scanRate = SFScanRateNormal;
    int rssiThreshold = -127;
    std::optional<std::vector<Uuid>> deviceFilter;  // nothing: everybody; an empty list: nobody
    bool overrideScreenOff = false;
    std::string purpose;

    static void fields(auto& settings, auto field) {
        field("type", settings.type);
        field("discoveryFlags", settings.discoveryFlags);
        field("changeFlags", settings.changeFlags);
        field("scanRate", settings.scanRate);
        field("rssiThreshold", settings.rssiThreshold);
        field("deviceFilter", settings.deviceFilter);
        field("overrideScreenOff", settings.overrideScreenOff);
        field("purpose", settings.purpose);
    }
};

struct SFSightingListener {
    virtual ~SFSightingListener() = default;

    virtual void deviceFound(SFDevice device) = 0;
    virtual void deviceChanged(SFDevice device, std::uint32_t changes) = 0;
    virtual void deviceLost(SFDevice device) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFSightingListener>();

// These need kSFEntitlementClient. A client has one scan and one alert, which end with its connection.
struct SFDiscoveryRequests {
    virtual ~SFDiscoveryRequests() = default;

    virtual void scanActivate(SFScanSettings settings, std::shared_ptr<SFSightingListener> listener,
                              kondu::Reply<Error> completion) = 0;
    virtual void scanUpdate(SFScanSettings settings) = 0;
    virtual void coordinatedAlert(std::uint32_t alertType, kondu::Reply<bool, Error> bestIsMe) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFDiscoveryRequests>();
