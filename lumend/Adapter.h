#pragma once

#include "lumend/Doors.h"
#include "lumend/PushLine.h"
#include "platform/glimvar/MSPowerBudget.h"
#include "platform/glimvar/Managers.h"
#include "platform/glimvar/Names.h"
#include "platform/glimvar/Person.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"

inline constexpr Log lumendLog{"lumend"};
inline constexpr Duration pushTokenTimeMax = 5s;

// What lumend adds to either engine in the same way: the power assertion, authentication, pushes, and a power budget
// for each person. Lives on the main queue.
template <class Base>
class Adapter : public Base, protected PXSConnectionDelegate, protected glimvar::MSPowerBudgetDelegate {
public:
    bool isWaitingForAuth() const final { return authentication_->isWaitingForAuth(); }
    void closeDoors() { doors_.close(); }
    const std::string& description() const { return className_; }

protected:
    using Budget = glimvar::MSPowerBudget;

    Adapter(std::string className, const std::string& portPrefix, std::string topic)
        : pushes_(portPrefix, std::move(topic)), className_(std::move(className)) {}

    virtual Budget* powerBudgetForPersonID(const std::string& personID) = 0;  // nullptr: he has none
    virtual void logPush(const PXSIncomingMessage& message) const = 0;
    virtual double timeLimit(const std::string& personID, const char* key) const = 0;

    Budget& findOrCreateBudget(const std::string& personID) {
        if (const auto found = personIDToPowerBudgetMap_.find(personID); found != personIDToPowerBudgetMap_.end())
            return found->second;
        lumendLog.info("%{public}@: Creating power budget object for person ID %@", *this, personID);
        glimvar::MSPowerBudgetDelegate& delegate = *this;
        Budget& budget = personIDToPowerBudgetMap_.try_emplace(personID, personID, delegate).first->second;
        readPowerBudgetParametersForPersonID(personID);
        if (battery_->isExternalPowerConnected()) budget.didBeginExternalPower();
        return budget;
    }

    void tellBudget(const std::string& personID, void (Budget::*event)()) {
        if (Budget* budget = powerBudgetForPersonID(personID)) (budget->*event)();
    }

    void readPowerBudgetParametersForPersonID(const std::string& personID) {
        Budget* budget = powerBudgetForPersonID(personID);
        if (!budget) return;
        budget->setMaxActiveTimeAfterPush(timeLimit(personID, glimvar::kMSSSCKMaxActiveTimeAfterPush));
        budget->setMaxActiveTimeAfterLossOfForeground(
            timeLimit(personID, glimvar::kMSSSCKMaxActiveTimeAfterLossOfForeground));
        budget->setMaxActiveTimeAfterGlobalResetSync(
            timeLimit(personID, glimvar::kMSSSCKMaxActiveTimeAfterGlobalResetSync));
    }

    bool followExternalPower() {
        const bool connected = battery_->isExternalPowerConnected();
        for (auto& [personID, budget] : personIDToPowerBudgetMap_)
            connected ? budget.didBeginExternalPower() : budget.didEndExternalPower();
        return connected;
    }

    void observe(const char* name, NotificationCenter::Handler handler) {
        observations_.push_back(NotificationCenter::current()->observeOn(this->queue_, name, std::move(handler)));
    }

    // At once, so that new limits hold for the very next download.
    void observeConfiguration(const char* name, const char* personKey,
                              std::function<void(const std::string&)> changed) {
        observations_.push_back(
            NotificationCenter::current()->observe(name, [personKey, changed](const Notification& notification) {
                changed(notification.userInfo.get(personKey, ""));
            }));
    }

    void didReceivePublicToken(PXSConnection&, const std::string& token) override {
        const Subscription busy = this->holdBusy();
        lumendLog.info("Received new push token.");
        pushToken_->value = token;
    }

    const std::shared_ptr<PushToken> pushToken_ = Program::current().shared<PushToken>();
    const std::shared_ptr<glimvar::MSAuthenticationManager> authentication_ =
        Program::current().shared<glimvar::MSAuthenticationManager>();
    PushLine pushes_;
    Doors doors_;
    std::map<std::string, Budget> personIDToPowerBudgetMap_;
    std::vector<Subscription> observations_;

private:
    void didUnidle() final {
        power_->retainBusy();
        Base::didUnidle();
    }
    void didIdle() final {
        power_->releaseBusy();
        power_->toggleAssertion();
        Base::didIdle();
    }

    void didReceiveAuthenticationFailureForPersonID(const std::string& personID) final {
        authentication_->didEncounterAuthenticationFailureForPersonID(personID);
    }
    void didReceiveAuthenticationSuccessForPersonID(const std::string& personID) final {
        authentication_->didEncounterAuthenticationSuccessForPersonID(personID);
    }
    void didReceivePushNotificationForPersonID(const std::string& personID) final {
        tellBudget(personID, &Budget::didReceivePushNotification);
    }
    void didReceiveGlobalResetSyncForPersonID(const std::string& personID) final {
        tellBudget(personID, &Budget::didReceiveGlobalResetSync);
    }
    bool mayDownloadPersonID(const std::string& personID) final {
        const Budget* budget = powerBudgetForPersonID(personID);
        return budget && budget->isFileTransferAllowed();
    }

    void personDidChange() final {
        if (PXSConnection* connection = pushes_.updatePushNotificationTopics()) pushes_.listenOn(*connection, *this);
    }

    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) final {
        const Subscription busy = this->holdBusy();
        logPush(message);
        if (message.topic != pushes_.topic)
            return lumendLog.error("%{public}@: Received unknown push notification, ignoring", *this);
        this->pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(
            message.userInfo.get(glimvar::pushPersonKey, ""));
    }

    const std::string className_;
    const std::shared_ptr<glimvar::MSPowerAssertionManager> power_ =
        Program::current().shared<glimvar::MSPowerAssertionManager>();
    const std::shared_ptr<glimvar::MSBatteryPowerMonitor> battery_ =
        Program::current().shared<glimvar::MSBatteryPowerMonitor>();
};
