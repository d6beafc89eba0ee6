#pragma once

#include "platform/bluetooth/PairingAgent.h"
#include "platform/bluetooth/Scanner.h"

namespace bluetooth {

// Called on the manager's queue, never inside a call; it may destroy the manager.
class CentralManagerDelegate {
public:
    virtual void centralManagerDidUpdateState() = 0;  // also once after the creation
    virtual void didDiscoverPeripheral(const PeripheralRef& peripheral) = 0;
    virtual void didConnectPeripheral(const PeripheralRef& peripheral) = 0;
    virtual void didDisconnectPeripheral(const PeripheralRef& peripheral) = 0;
    virtual void didFailToConnectPeripheral(const PeripheralRef& peripheral, const Error& error) = 0;

protected:
    ~CentralManagerDelegate() = default;
};

// Finds peripherals and connects to them. Its connections end with it, without a callback; pairings and their tags
// stay. Lives on its queue.
class CentralManager {
public:
    enum State { poweredOff = 4, poweredOn = 5 };

    CentralManager(CentralManagerDelegate& delegate, std::shared_ptr<Queue> queue);
    ~CentralManager();

    State state() const { return state_; }  // follows the fact `bluetooth`

    void scanForPeripherals();  // each is reported again and again. Nothing changes if it scans already
    void stopScan() { scanner_.stop(); }
    bool isScanning() const { return scanner_.started(); }

    // "Random 0a:1b:2c:3d:4e:5f". Only one that is paired or was discovered; else nullptr.
    PeripheralRef retrievePeripheralWithAddress(std::string_view address);
    void connectPeripheral(const PeripheralRef& peripheral);  // waits until it is near

    PairingAgent sharedPairingAgent{*this};

private:
    friend class PairingAgent;

    PeripheralRef know(const Uuid& identifier, const Bytes& address);
    void heard(const Sighting& sighting);
    void ended(const PeripheralRef& peripheral, bool wasConnected, const Error& error);

    CentralManagerDelegate& delegate_;
    const std::shared_ptr<Queue> queue_;
    State state_;
    std::map<Uuid, PeripheralRef> peripherals_;
    Scanner scanner_;
    Subscription radio_;
    Lifetime lifetime_;
};

}  // namespace bluetooth
