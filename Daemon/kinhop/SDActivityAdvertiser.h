#pragma once

#include "Daemon/kinhop/IdleSleepAssertion.h"
#include "Daemon/kinhop/SDActivityController.h"
#include "platform/queues/Timer.h"
#include "vuvidir/kinhop/SFKinhopProtocols.h"

// Keeps an app's activity on the air while the conditions allow, says goodbye when it is closed, and relays what other
// devices ask to its clients. The bytes on the air change only with their content or their key. Lives on the main
// queue.
class SDActivityAdvertiser final : public SDActivityController, public SFActivityAdvertiserProtocol {
public:
    using PayloadHandler =
        std::function<void(std::optional<Uuid> activity, std::optional<Bytes> payload, const Error&)>;

    static std::shared_ptr<SDActivityAdvertiser> sharedAdvertiser();  // nullptr: no hand-over here

    explicit SDActivityAdvertiser(std::shared_ptr<SDActivityEncryptionManager> keys);

    bool restart() override;
    void stop();
    std::string state() const;

    // Both go to every client, and the handler runs once for each of them.
    void activityPayloadForAdvertisementPayload(Bytes advertisementPayload, std::optional<std::string> command,
                                                std::optional<SFPeerDevice> requestedBy, PayloadHandler handler);
    void didSendPayloadForActivityIdentifier(std::optional<Uuid> activity, std::optional<SFPeerDevice> toDevice,
                                             Error error);

private:
    void advertiseAdvertisementPayload(std::optional<Bytes> payload, std::optional<Dictionary> options,
                                       kondu::Reply<Error> handler) override;
    void loginIDWithOptions(std::optional<Dictionary>,
                            kondu::Reply<std::optional<std::string>, Error> handler) override;
    void peerForUUID(std::string bluetoothID, kondu::Reply<std::optional<SFPeerDevice>, Error> handler) override;
    void pairedSFPeerDevicesWithOptions(std::optional<Dictionary>,
                                        kondu::Reply<std::vector<SFPeerDevice>, Error> handler) override;

    std::string konduServiceName() const override { return std::string(kSFActivityAdvertisingService); }
    std::shared_ptr<kondu::Target> exportedInterface() override;
    const kondu::Interface& remoteObjectInterface() const override;
    void connectionEstablished(const ConnectionRef&) override;
    void connectionInvalidated(const ConnectionRef&) override;
    void activityServiceDevicesChanged(const Devices& devices) override;

    void kinvaleDidUpdateState(QDNKinvale&) override;
    void didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType type) override;
    void didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType type) override;
    void didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType type, const Error& error) override;

    void tellClients(std::function<void(SFActivityAdvertiserClient&)> call);
    bool updateAdvertiser();
    void pushInsteadOfAdvertising();
    Bytes encryptedAdvertisingInformation();
    void goOnAir();
    void startGoodbyeTimer();
    void invalidateGoodbyeTimer();
    void goodbyeTimeoutFired();

    const double goodbyeTimerInterval_;
    Timer goodbyeTimer_;
    bool advertisingEnabled_ = false;  // a client wants something advertised
    bool isAdvertising_ = false;       // as the presence object has reported, which is a moment behind
    bool askedToAdvertise_ = false;
    SDActivityAdvertisement advertisementData_;  // in its plain form
    std::optional<Bytes> rawAdvertisementData_;  // nothing: to be encrypted before the next start
    std::optional<Bytes> currentAdvertisementPayload_;
    std::optional<Dictionary> currentAdvertisementOptions_;
    IdleSleepAssertion assertion_;
    Lifetime lifetime_;
};
