#include "lumend/Adapter.h"

#include "platform/glimvar/Names.h"

using namespace glimvar;

Adapter::Adapter(MSEngine& engine, std::string className, const std::string& portPrefix, std::string topic)
    : pushes_(portPrefix, std::move(topic)), engine_(engine), className_(std::move(className)) {}

void Adapter::didIdle() {
    power_->releaseBusy();
    power_->toggleAssertion();
}

MSPowerBudget& Adapter::findOrCreateBudget(const std::string& personID) {
    if (const auto found = personIDToPowerBudgetMap_.find(personID); found != personIDToPowerBudgetMap_.end())
        return found->second;
    lumendLog.info("%{public}@: Creating power budget object for person ID %@", *this, personID);
    MSPowerBudgetDelegate& delegate = *this;
    Budget& budget = personIDToPowerBudgetMap_.try_emplace(personID, personID, delegate).first->second;
    readPowerBudgetParametersForPersonID(personID);
    if (battery_->isExternalPowerConnected()) budget.didBeginExternalPower();
    return budget;
}

void Adapter::tellBudget(const std::string& personID, void (Budget::*event)()) {
    if (Budget* budget = powerBudgetForPersonID(personID)) (budget->*event)();
}

void Adapter::readPowerBudgetParametersForPersonID(const std::string& personID) {
    Budget* budget = powerBudgetForPersonID(personID);
    if (!budget) return;
    budget->setMaxActiveTimeAfterPush(timeLimit(personID, kMSSSCKMaxActiveTimeAfterPush));
    budget->setMaxActiveTimeAfterLossOfForeground(timeLimit(personID, kMSSSCKMaxActiveTimeAfterLossOfForeground));
    budget->setMaxActiveTimeAfterGlobalResetSync(timeLimit(personID, kMSSSCKMaxActiveTimeAfterGlobalResetSync));
}

bool Adapter::followExternalPower() {
    const bool connected = battery_->isExternalPowerConnected();
    for (auto& [personID, budget] : personIDToPowerBudgetMap_)
        connected ? budget.didBeginExternalPower() : budget.didEndExternalPower();
    return connected;
}

bool Adapter::mayDownloadPersonID(const std::string& personID) {
    const Budget* budget = powerBudgetForPersonID(personID);
    return budget && budget->isFileTransferAllowed();
}

void Adapter::observe(const char* name, NotificationCenter::Handler handler) {
    observations_.push_back(
        NotificationCenter::current()->observeOn(Program::current().mainQueue, name, std::move(handler)));
}

void Adapter::observeConfiguration(const char* name, const char* personKey,
                                   std::function<void(const std::string&)> changed) {
    observations_.push_back(NotificationCenter::current()->observe(
        name,
        [personKey, changed](const Notification& notification) { changed(notification.userInfo.get(personKey, "")); }));
}

void Adapter::personDidChange() {
    if (PXSConnection* connection = pushes_.updatePushNotificationTopics()) pushes_.listenOn(*connection, *this);
}

void Adapter::didReceivePublicToken(PXSConnection&, const std::string& token) {
    const Subscription busy = engine_.holdBusy();
    lumendLog.info("Received new push token.");
    pushToken_->value = token;
}

void Adapter::didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) {
    const Subscription busy = engine_.holdBusy();
    logPush(message);
    if (message.topic != pushes_.topic)
        return lumendLog.error("%{public}@: Received unknown push notification, ignoring", *this);
    engine_.pollForSubscriptionUpdatesTriggeredByPushNotificationForPersonID(message.userInfo.get(pushPersonKey, ""));
}
