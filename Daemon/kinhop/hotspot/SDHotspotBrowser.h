#pragma once

#include "Daemon/kinhop/hotspot/CredentialExchange.h"
#include "Daemon/kinhop/hotspot/HotspotSource.h"
#include "Daemon/kinhop/hotspot/HotspotTarget.h"
#include "Daemon/status/Providers.h"

// conveyd's one hotspot object. A device plays both roles at once, target and source; this brings them what QDN and the
// status monitor report. It works on a queue of its own; its public functions are for any.
class SDHotspotBrowser final : public HotspotProvider,
                               public std::enable_shared_from_this<SDHotspotBrowser>,
                               private QDNServiceDelegate {
public:
    using Client = HotspotTarget::Client;

    static std::shared_ptr<SDHotspotBrowser> sharedBrowser();  // made at the first call; nullptr on a speaker

    SDHotspotBrowser();
    void published();

    void startBrowsing(Client client);
    void stopBrowsing(Client client);
    void enableHotspotForDevice(SFRemoteHotspotDevice source, CredentialExchange::Completion completion);

    bool isTetheringInUse() const { return hotspotManager_->isTetheringInUse(); }
    bool hotspotInUse() override { return isTetheringInUse(); }
    void disableTethering() override { hotspotManager_->disableQTSImmediately(); }
    std::string hotspotName() override { return hotspotManager_->hotspotName(); }
    std::string hotspotPassword() override { return hotspotManager_->hotspotPassword(); }

private:
    void onQueue(std::function<void(SDHotspotBrowser&)> task);
    void addObservers();
    void restartWithNewHash();
    void hotspotManagerTetheringSupportChanged();
    void debugInfoRequested() const;

    void devicesChanged(QDNService&, const Devices& devices) override;
    void incomingMessage(QDNService& service, const Account& account, const Dictionary& message,
                         const std::string& fromID, const QDNMessageContext& context) override;
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override;

    const std::shared_ptr<Queue> workQueue_;
    const std::shared_ptr<SDHotspotManager> hotspotManager_ = std::make_shared<SDHotspotManager>();
    HotspotPeers peers_;
    AccountHash hash_;
    HotspotTarget target_{workQueue_, peers_, hash_};
    HotspotSource source_{workQueue_, peers_, hash_, *hotspotManager_};
    CredentialExchange exchange_{workQueue_, peers_, *hotspotManager_};
    std::vector<Subscription> observers_;
};
