#pragma once

#include "platform/bluetooth/Advertiser.h"
#include "platform/bluetooth/Scanner.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

enum class RadioState { unknown, resetting, poweredOff, poweredOn, unsupported, unauthorized };

std::string_view radioStateName(RadioState state);  // "PoweredOn", for state dumps
std::string_view radioStateText(RadioState state);  // "Powered On", for the log

// Called on the radio's queue, never from inside a call. It may destroy the radio.
class ServiceRadioDelegate {
public:
    virtual void zplkDidUpdateState() = 0;
    // Any bytes at all: they are a stranger's.
    virtual void foundDevice(const Bytes& /*advertisement*/, int /*rssi*/) {}
    virtual void failedToStartAdvertising(const Error&) {}
    virtual void failedToStartScanning(const Error&) {}

protected:
    ~ServiceRadioDelegate() = default;
};

// Advertises, and scans for, the short Bluetooth LE messages by which devices wake each other's services on the
// peer-to-peer link. Lives on the queue on which it was made; its delegate outlives it. Destroying it invalidates it.
//
// The state is unknown at first, is reported soon, and follows the device's Bluetooth switch. Starting needs
// poweredOn; any change of the state ends advertising and scanning. While the neighbourhood cannot be reached, each try
// is told as a failure, and what was started is on the air as soon as one succeeds. A scan hears each advertisement
// once, also one that began before it, and never those of its own device.
class ServiceRadio {
public:
    explicit ServiceRadio(ServiceRadioDelegate& delegate);

    RadioState state() const { return state_; }

    void startAdvertising(const Bytes& advertisement);  // in place of an earlier one; at most 255 bytes
    void stopAdvertising();
    void startScanning();
    void stopScanning();

private:
    void followSwitch();
    void setState(RadioState state);
    Error obstacle() const;
    void reset();

    ServiceRadioDelegate& delegate_;
    const std::shared_ptr<Queue> queue_;
    RadioState state_ = RadioState::unknown;
    std::unique_ptr<bluetooth::Advertiser> advertiser_;
    bluetooth::Scanner scanner_;
    Timer poweringUp_;
    Subscription switch_;
    Lifetime lifetime_;
};
