#pragma once

#include "Daemon/kinhop/SDActivityController.h"
#include "Daemon/kinhop/SDActivityDeviceRecord.h"
#include "platform/queues/Timer.h"
#include "vuvidir/kinhop/SFKinhopProtocols.h"

// Scans for the activities of the user's other devices while a client wants that, and tells its clients when a device
// is found, says something new, or is lost. Lives on the main queue.
class SDActivityScanner final : public SDActivityController, public SFKinvaleScannerProtocol {
public:
    using Accepted = std::function<void(const SFActivityAdvertisement&)>;

    static constexpr Duration lostDeviceTime = 10s;

    static std::shared_ptr<SDActivityScanner> sharedScanner();  // nullptr: no hand-over here

    explicit SDActivityScanner(std::shared_ptr<SDActivityEncryptionManager> keys);

    void start();
    void stop();
    bool restart() override;
    std::string state() const;

    // `accepted` runs once the advertisement has gone to the clients, if it does.
    void handleNewAdvertisementDevice(const QDNDevice& device, const Bytes& data, ReceivedVia via,
                                      const Accepted& accepted = {});

private:
    void scanForTypes(std::uint64_t types) override;
    void activityPayloadFromDeviceUniqueID(std::string device, Bytes advertisementPayload,
                                           std::optional<std::string> command, std::int64_t timeoutSeconds,
                                           kondu::Reply<std::optional<Bytes>, Error> handler) override;

    std::string konduServiceName() const override { return std::string(kSFActivityScanningService); }
    std::shared_ptr<kondu::Target> exportedInterface() override;
    const kondu::Interface& remoteObjectInterface() const override;
    void connectionEstablished(const ConnectionRef&) override;
    void connectionInvalidated(const ConnectionRef&) override;
    void activityServiceDevicesChanged(const Devices& devices) override;
    void nearbyServiceDevicesChanged(const Devices& devices) override;

    void kinvaleDidUpdateState(QDNKinvale&) override;
    void didStartScanningForType(QDNKinvale&, QDNKinvaleType type) override;
    void didStopScanningForType(QDNKinvale&, QDNKinvaleType type) override;
    void didFailToStartScanningForType(QDNKinvale&, QDNKinvaleType type, const Error& error) override;
    void didDiscoverType(QDNKinvale&, QDNKinvaleType type, const Bytes& data, const Uuid& peer) override;

    template <class Argument>
    void tellClients(void (SFKinvaleScannerClient::*call)(Argument), Argument argument);
    void beginScan();
    void received(SDActivityDeviceRecord& record, const SFActivityAdvertisement& advertisement,
                  const Accepted& accepted);
    void repeatAdvertisement(const SDActivityDeviceRecord& record);
    bool tracksAnyDevice() const;
    void didLosePeerTimer(std::string device);
    void didLosePeer(const std::string& device);
    void lostAllDevices();

    bool shouldScanForKinhop() const { return scanTypes_ & SFActivityScanTypeKinhop; }
    bool shouldScanForCopyPaste() const { return scanTypes_ & SFActivityScanTypeCopyPaste; }

    std::uint64_t scanTypes_ = 0;
    bool scannerEnabled_ = false;  // from the daemon's start on, but not during sleep
    bool isScanning_ = false;      // as the presence object has reported, which is a moment behind
    bool askedToScan_ = false;
    Timer stopScanLostDeviceTimer_;
    std::map<std::string, SDActivityDeviceRecord> deviceIdentifierToDeviceRecord_;  // none is ever removed
    std::map<std::string, Timer> deviceIdentifierToLostDeviceTimers_;
};
