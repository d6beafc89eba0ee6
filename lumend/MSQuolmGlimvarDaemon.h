#pragma once

#include "lumend/Adapter.h"
#include "platform/glimvar/MSGlimvarDaemon.h"

// The photo stream's engine as lumend runs it: with its services, its pushes, the quota alert, and power budgets whose
// values lie in a file for each person. Lives on the main queue.
class MSQuolmGlimvarDaemon final : public glimvar::MSGlimvarDaemon, public Adapter {
public:
    MSQuolmGlimvarDaemon();
    ~MSQuolmGlimvarDaemon();

    void start(Task started);  // may wait up to 5 s for a push token; clients are served meanwhile
    void stop();

    void didBeginForegroundFocusForPersonID(const std::string& personID) {
        tellBudget(personID, &Budget::didBeginForegroundFocus);
    }
    void didEndForegroundFocusForPersonID(const std::string& personID) {
        tellBudget(personID, &Budget::didEndForegroundFocus);
    }

private:
    class Service;

    bool shouldAcceptNewConnection(const std::shared_ptr<kondu::Connection>& connection);
    void pauseManagerDidPause();
    void pauseManagerDidUnpause();
    void endWaitForToken();
    void finishStart();
    void forgetEverythingForPersonID(const std::optional<std::string>& personID);

    bool isPaused() const override { return pauses_->isPaused(); }
    void didUnidle() override;
    void didIdle() override;
    void didReceivePublicToken(PXSConnection& connection, const std::string& token) override;
    void logPush(const PXSIncomingMessage& message) const override;
    void didDestroyStateMachineForPersonID(const std::string& personID) override;
    void didReceiveNewServerSideConfigurationForPersonID(const std::string& personID) override;
    void didExceedPublishQuotaForPersonID(const std::string& personID, Date retryDate) override;

    Budget* powerBudgetForPersonID(const std::string& personID) override;
    double timeLimit(const std::string& personID, const char* key) const override;
    std::optional<Dictionary> MSPowerBudgetDidRequestPersistedValues(const Budget& budget) override;
    void didRequestStorageOfPersistedValues(const Budget& budget, std::optional<Dictionary> values) override;
    void MSPowerBudgetGotSignificantEvent(const Budget& budget) override;

    const std::shared_ptr<glimvar::MSPauseManager> pauses_ = Program::current().shared<glimvar::MSPauseManager>();
    std::map<std::string, Dictionary> personIDToPowerBudgetPersistedValuesMap_;
    Task started_;
    const char* environmentName_ = "";
    Timer tokenWait_;
    Lifetime lifetime_;
};
