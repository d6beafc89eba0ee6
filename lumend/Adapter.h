#pragma once

#include "lumend/Doors.h"
#include "lumend/PushLine.h"
#include "platform/glimvar/MSEngine.h"
#include "platform/glimvar/MSPowerBudget.h"
#include "platform/glimvar/Managers.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"

inline constexpr Log lumendLog{"lumend"};
inline constexpr Duration pushTokenTimeMax = 5s;

// What lumend is to either engine in the same way: the power assertion, authentication, pushes, and a power budget for
// each person. Lives on the main queue, as a part of the object that is the engine.
class Adapter : public glimvar::MSEngineHost,
                protected PXSConnectionDelegate,
                protected glimvar::MSPowerBudgetDelegate {
public:
    void closeDoors() { doors_.close(); }
    const std::string& description() const { return className_; }

protected:
    using Budget = glimvar::MSPowerBudget;

    Adapter(glimvar::MSEngine& engine, std::string className, const std::string& portPrefix, std::string topic);
    ~Adapter() = default;

    virtual Budget* powerBudgetForPersonID(const std::string& personID) = 0;  // nullptr: he has none
    virtual void logPush(const PXSIncomingMessage& message) const = 0;
    virtual double timeLimit(const std::string& personID, const char* key) const = 0;

    Budget& findOrCreateBudget(const std::string& personID);
    void tellBudget(const std::string& personID, void (Budget::*event)());
    void readPowerBudgetParametersForPersonID(const std::string& personID);
    bool followExternalPower();

    void observe(const char* name, NotificationCenter::Handler handler);
    // At once, so that new limits hold for the very next download.
    void observeConfiguration(const char* name, const char* personKey, std::function<void(const std::string&)> changed);

    void didUnidle() override { power_->retainBusy(); }
    void didIdle() override;
    void didReceivePublicToken(PXSConnection& connection, const std::string& token) override;

    const std::shared_ptr<PushToken> pushToken_ = Program::current().shared<PushToken>();
    const std::shared_ptr<glimvar::MSAuthenticationManager> authentication_ =
        Program::current().shared<glimvar::MSAuthenticationManager>();
    PushLine pushes_;
    Doors doors_;
    std::map<std::string, Budget> personIDToPowerBudgetMap_;
    std::vector<Subscription> observations_;

private:
    bool isWaitingForAuth() const final { return authentication_->isWaitingForAuth(); }
    bool mayDownloadPersonID(const std::string& personID) final;
    void personDidChange() final;
    void didReceivePushNotificationForPersonID(const std::string& personID) final {
        tellBudget(personID, &Budget::didReceivePushNotification);
    }
    void didReceiveGlobalResetSyncForPersonID(const std::string& personID) final {
        tellBudget(personID, &Budget::didReceiveGlobalResetSync);
    }
    void didReceiveAuthenticationFailureForPersonID(const std::string& personID) final {
        authentication_->didEncounterAuthenticationFailureForPersonID(personID);
    }
    void didReceiveAuthenticationSuccessForPersonID(const std::string& personID) final {
        authentication_->didEncounterAuthenticationSuccessForPersonID(personID);
    }
    void didReceiveIncomingMessage(PXSConnection& connection, const PXSIncomingMessage& message) final;

    glimvar::MSEngine& engine_;
    const std::string className_;
    const std::shared_ptr<glimvar::MSPowerAssertionManager> power_ =
        Program::current().shared<glimvar::MSPowerAssertionManager>();
    const std::shared_ptr<glimvar::MSBatteryPowerMonitor> battery_ =
        Program::current().shared<glimvar::MSBatteryPowerMonitor>();
};
