#pragma once

#include "platform/kondu/Listener.h"
#include "platform/wifi/AccessPoint.h"
#include "platform/wifi/Station.h"
#include "platform/wifi/WiFiControl.h"

namespace wifi {

// The running half of the device's Wi-Fi: tethering service, access point and joining, on a queue of their own. One
// program of a device has it, and serves WiFiControl; its features use what RadioClient.h declares.
class Radio final : public WiFiControl, public std::enable_shared_from_this<Radio> {
public:
    static void start();  // in the running program, for as long as it runs

    Radio();

    void setSwitch(bool on);
    bool userHasSwitchOn() const { return userHasSwitchOn_; }

    const std::shared_ptr<Queue> queue;
    Tetherline tetherline;
    AccessPoint accessPoint{queue, tetherline};

private:
    void activate();

    void join(std::string name, std::string key, kondu::Reply<Error> reply) override;
    void joinKnownNetwork(std::string name, kondu::Reply<Error> reply) override;
    void leave(kondu::Reply<Error> reply) override;
    void status(kondu::Reply<WiFiStatus, Error> reply) override;
    void setHotspotSwitch(bool on, kondu::Reply<Error> reply) override;
    void hotspotPassword(kondu::Reply<std::string, Error> reply) override;
    void setHotspotPassword(std::string password, kondu::Reply<Error> reply) override;

    bool userHasSwitchOn_ = false;
    Station station_{queue};
    std::shared_ptr<kondu::Listener> listener_;
    Subscription factChanges_;
};

}  // namespace wifi
