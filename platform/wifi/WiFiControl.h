#pragma once

#include "platform/kondu/Interface.h"

class Queue;

// conveyd serves it. A caller's manifest needs the entitlement; conveyd's own has it.
inline constexpr char kWiFiControlService[] = "com.velmar.wifi.control";
inline constexpr char kWiFiControlEntitlement[] = "com.velmar.wifi.control";

struct WiFiStatus {
    bool hotspotSwitch = false, hotspotUp = false;
    bool hotspotPossible = false;  // the hardware can, and there is a cellular connection to share
    std::string hotspotName;
    std::int64_t hosts = 0;
    std::string network;  // that the device is on; empty: none

    static void fields(auto& status, auto field) {
        field("hotspotSwitch", status.hotspotSwitch);
        field("hotspotUp", status.hotspotUp);
        field("hotspotPossible", status.hotspotPossible);
        field("hotspotName", status.hotspotName);
        field("hosts", status.hosts);
        field("network", status.network);
    }
};

// What the Wi-Fi menu and the hotspot's settings do. A join outlasts its caller.
struct WiFiControl {
    virtual ~WiFiControl() = default;

    // The key is one of WPAHashPSK; the network is not remembered. Errors are POSIX ones: networkUnreachable (no such
    // network), accessDenied (wrong key), networkDown (Wi-Fi is off), timedOut, and cancelled by a later join or leave.
    virtual void join(std::string name, std::string key, kondu::Reply<Error> reply) = 0;
    virtual void joinKnownNetwork(std::string name,
                                  kondu::Reply<Error> reply) = 0;  // also WiFiCopyNetworkInfo's errors
    virtual void leave(kondu::Reply<Error> reply) = 0;             // notConnected: it was on none

    virtual void status(kondu::Reply<WiFiStatus, Error> reply) = 0;
    virtual void setHotspotSwitch(bool on, kondu::Reply<Error> reply) = 0;
    virtual void hotspotPassword(kondu::Reply<std::string, Error> reply) = 0;  // makes one if there is none
    virtual void setHotspotPassword(std::string password, kondu::Reply<Error> reply) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<WiFiControl>();

// Replies come on the queue. The connection ends with the last reference, and open calls with it.
std::shared_ptr<WiFiControl> connectToWiFiControl(std::shared_ptr<Queue> queue);
