#pragma once

#include "platform/bluetooth/ServiceRadio.h"

// Wakes the receivers nearby for as long as it exists, by advertising the short hashes of the user's account over
// Bluetooth LE. Lives on the main queue; owned by a beaming browser.
class WakeAdvertiser final : private ServiceRadioDelegate {
public:
    explicit WakeAdvertiser(std::optional<std::string> clientBundleID);
    ~WakeAdvertiser();

    RadioState state() const { return proximity_->state(); }

private:
    void restartProximity();
    void advertiseHashes();
    void startConnectionlessAdvertisingWithData(const Bytes& data);

    void zplkDidUpdateState() override;
    void foundDevice(const Bytes& advertisement, int rssi) override;
    void failedToStartAdvertising(const Error& error) override;

    const std::optional<std::string> clientBundleID_;
    std::optional<ServiceRadio> proximity_;
    Timer proximityTimer_;
};
