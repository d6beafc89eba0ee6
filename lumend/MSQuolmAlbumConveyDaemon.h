#pragma once

#include "lumend/MSQuolmGlimvarDaemon.h"
#include "platform/glimvar/MSAlbumConveyDaemon.h"

// The engine of shared albums as lumend runs it: with its services, its pushes, announcements from other people, and
// power budgets whose values lie in the engine's model. Lives on the main queue.
class MSQuolmAlbumConveyDaemon final : public glimvar::MSAlbumConveyDaemon, public Adapter, QDNServiceDelegate {
public:
    explicit MSQuolmAlbumConveyDaemon(MSQuolmGlimvarDaemon& theDaemon);
    ~MSQuolmAlbumConveyDaemon() { messaging_.removeDelegate(*this); }

    void start(Task started);  // may wait 5 s for a push token; clients are served meanwhile
    void shutDownCompletionBlock(Task completion);

    // Counted: a person has the focus for as long as any connection holds it.
    void didBeginForegroundFocusForPersonID(Text personID);
    void didEndForegroundFocusForPersonID(Text personID);
    void setFocusAlbumGUID(Text GUID, Text personID);
    void setFocusAssetCollectionGUID(Text GUID, Text personID);
    void forgetEverything(const std::optional<std::string>& personID);  // nothing: about everybody

    MSQuolmGlimvarDaemon& theDaemon;
    const std::shared_ptr<Queue> workQueue;  // of the model's queries

private:
    bool shouldReceiveNewConnection(const kondu::Peer& peer) const;
    void didReceiveNewConnection(kondu::Connection& connection);
    void finishStart(const Task& started);
    void incomingMessage(QDNService& service, const Account& account, const Dictionary& message, Text fromID,
                         const QDNMessageContext&) override;
    void takeAnnouncement(const Dictionary& message, Text fromID);

    Task willPerform(const glimvar::Model& model, const glimvar::Deed& deed) override {
        return announcementOf(model, deed);
    }
    void didReceiveChanges(Text personID, const ether::albums::Answer& page) override;
    void didUnidle() override;
    void didIdle() override;
    void stabilizedDidUnidle() override;
    void stabilizedDidIdle() override;
    void busyPingTimerDidExpire();
    void logPush(const PXSIncomingMessage& message) const override;
    void didReceiveNewServerSideConfigurationForPersonID(Text personID) override {
        sendServerSideConfigurationDidChangeNotificationForPersonID(personID);
    }
    void sendServerSideConfigurationDidChangeNotificationForPersonID(Text personID);
    void didDestroyStateMachineForPersonID(Text personID) override;
    std::optional<glimvar::Download> nextDownload(const glimvar::Model& model) const override;

    Budget* powerBudgetForPersonID(Text personID) override;
    double timeLimit(Text personID, const char* key) const override;
    std::optional<Dictionary> MSPowerBudgetDidRequestPersistedValues(const Budget& budget) override;
    void didRequestStorageOfPersistedValues(const Budget& budget, std::optional<Dictionary> values) override;
    void MSPowerBudgetGotSignificantEvent(const Budget&) override {}

    std::map<std::string, std::optional<Dictionary>> powerBudgetPersistedParameters_;
    std::map<std::string, int> foregroundHolders_;
    Timer busyPingTimer_;
    Lifetime lifetime_;
};
