#pragma once

#include "Daemon/stylus-setup/R509Interfaces.h"
#include "platform/bluetooth/CentralManager.h"

// The Bluetooth side of the stylus agent: notes in the session what the central manager, its pairing agent and the
// battery scanner report, and takes the steps of the chain that need them. Lives on the agent's queue; part of the
// agent.
class R509Link final : bluetooth::CentralManagerDelegate, bluetooth::PairingAgentDelegate {
public:
    struct Handlers {
        Task run, reset;
    };

    R509Link(const R509Session& session, R509Interfaces& interfaces, std::shared_ptr<Queue> queue, Handlers handlers);

    void replaceCentral();
    void followPairingAgent() { central_->sharedPairingAgent.delegate = this; }  // until the next replacement
    void abandonPairing();

    std::vector<bluetooth::PeripheralRef> pairedR509s();
    void unpairAll();
    void lookUpStylus();  // by its address; one that was stored stays if none is known

    void startScanning();
    void stopScanning();
    void startBatteryScannerForPeripheral(const bluetooth::Peripheral& peripheral);

    // Each may be taken again and again, and does its work once in a session.
    Result<void> ensureBTOn();
    Result<void> ensureDiscovered();
    Result<void> ensureConnected();
    void ensurePairingStarted();
    Result<void> ensurePairingRequestHandled();
    Result<void> ensureAllUnpaired();

private:
    using PeripheralRef = bluetooth::PeripheralRef;

    void centralManagerDidUpdateState() override;
    void didDiscoverPeripheral(const PeripheralRef& peripheral) override;
    void didConnectPeripheral(const PeripheralRef& peripheral) override;
    void didDisconnectPeripheral(const PeripheralRef& peripheral) override;
    void didFailToConnectPeripheral(const PeripheralRef& peripheral, const Error& error) override;

    void peerDidRequestPairing(const PeripheralRef& peer, bluetooth::PairingType type) override;
    void peerDidCompletePairing(const PeripheralRef& peer) override;
    void peerDidFailToCompletePairing(const PeripheralRef& peer, const Error& error) override;
    void peerDidUnpair(const PeripheralRef& peer) override;

    void keepOneStylus();
    bool noteBattery(const SFDevice& device);
    void setDidPairingSucceed(bool succeeded);
    std::string describeUnpairing() const;
    bluetooth::PairingAgent& pairingAgent() { return central_->sharedPairingAgent; }

    const R509Session& session_;
    R509Interfaces& interfaces_;
    const std::shared_ptr<Queue> queue_;
    const Handlers handlers_;
    std::map<Uuid, PeripheralRef> peripheralsIConnectedTo_;
    std::optional<Uuid> lastR509WeWantedToPair_;
    std::unique_ptr<bluetooth::CentralManager> central_;
    Lifetime lifetime_;
};
