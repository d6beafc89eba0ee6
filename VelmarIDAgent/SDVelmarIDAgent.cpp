#include "VelmarIDAgent/SDVelmarIDAgent.h"

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/KeychainUpkeep.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Text.h"

namespace {

constexpr std::string_view pushTopic = "com.velmar.krdsauthagent", pushPort = "com.velmar.conveyd.account-push";
constexpr std::string_view productionEnvironment = "production", developmentEnvironment = "development";
constexpr std::size_t loggedTokenLength = 6;
constexpr int cleanedUpTag = 1;

bool isSwitchedOn(const Defaults& preferences, std::string_view key) {
    return preferences.integer(key).value_or(preferences.boolean(key).value_or(true)) != 0;
}

}  // namespace

std::shared_ptr<SDVelmarIDAgent> SDVelmarIDAgent::sharedAgent() { return Program::current().shared<SDVelmarIDAgent>(); }

SDVelmarIDAgent::SDVelmarIDAgent() : eduMode_(Facts().get(facts::eduMode)) {}

void SDVelmarIDAgent::published() { dispatchQueue_->async(weakly(this, std::mem_fn(&SDVelmarIDAgent::activate))); }

void SDVelmarIDAgent::prefsChanged() {
    dispatchQueue_->async(weakly(this, std::mem_fn(&SDVelmarIDAgent::readPreferences)));
}

void SDVelmarIDAgent::activate() {
    account_log.info("Activate");
    readPreferences();
    addObservers();
    ensurePushStarted();
    ensurePeriodicVerifyTimerStarted();
    ensureEduModeDevicesAreCleanedUp();
}

void SDVelmarIDAgent::invalidate() {
    dispatchQueue_->assertCurrent();
    observers_.clear();
    lookups_->invalidate();
    dropIdentityRequest();
    dropInfoRequest();
    if (const auto request = std::exchange(testIdentityRequest_, nullptr)) {
        request->invalidate();
        account_log.info("Invalidated certificate request");
    }
    ensurePushStopped();
    ensurePeriodicVerifyTimerStopped();
    ensureThrottledRetryTimerStopped();
    if (const auto task = std::exchange(task_, nullptr)) {
        task->invalidate();
        account_log.info("Invalidated server task");
    }
}

void SDVelmarIDAgent::readPreferences() {
    const Defaults preferences(sharingPreferencesDomain);
    bool updatePush = false, updatePeriodicVerifyTimer = false;

    if (eduMode_) account_log.notice("Device is in edu mode, agent disabled ");
    if (const bool enabled = !eduMode_ && isSwitchedOn(preferences, "vxaEnabled"); enabled != state_.agentEnabled) {
        account_log.notice("Agent Enabled: %{public}s -> %{public}s", yesOrNo(!enabled), yesOrNo(enabled));
        update(&Snapshot::agentEnabled, enabled);
        updatePush = updatePeriodicVerifyTimer = true;
        ensureThrottledRetryTimerStopped();
    }
    if (const bool enabled = isSwitchedOn(preferences, "vxaLinkIdentityEnabled"); enabled != linkIdentityEnabled_) {
        account_log.notice("Agent Link Identity Enabled: %{public}s -> %{public}s", yesOrNo(!enabled),
                           yesOrNo(enabled));
        linkIdentityEnabled_ = enabled;
        updatePeriodicVerifyTimer = true;
    }
    const bool development =
        equalIgnoringCase(preferences.text("vxaPushEnvironment").value_or(""), developmentEnvironment);
    if (const std::string environment(development ? developmentEnvironment : productionEnvironment);
        environment != state_.pushEnvironment) {
        account_log.notice("Agent Push Environment: %{public}@ -> %{public}@", state_.pushEnvironment, environment);
        update(&Snapshot::pushEnvironment, environment);
        updatePush = true;
    }

    if (updatePush) {
        ensurePushStopped();
        ensurePushStarted();
    }
    if (updatePeriodicVerifyTimer) {
        ensurePeriodicVerifyTimerStopped();
        ensurePeriodicVerifyTimerStarted();
    }
}

void SDVelmarIDAgent::addObservers() {
    const auto observe = [this](std::string_view name, void (SDVelmarIDAgent::*handler)()) {
        observers_.push_back(NotificationCenter::current()->observeOn(
            dispatchQueue_, name, [this, handler](const Notification&) { (this->*handler)(); }));
    };
    observers_.push_back(NotificationCenter::current()->observeOn(
        dispatchQueue_, kStatusVelmarIDChanged,
        [this](const Notification& note) { handleAccountChange(AccountChange::in(note)); }));
    observe(kStatusUILockStatusChanged, &SDVelmarIDAgent::handleUILockStatusChangedNotification);
    observe(kStatusKeyBagFirstUnlock, &SDVelmarIDAgent::handleKeyBagFirstUnlockNotification);
}

// The agent is disabled on such a device and never loads its meta-info, so this runs at every start.
void SDVelmarIDAgent::ensureEduModeDevicesAreCleanedUp() {
    const int tag = state_.metaInfo().get(metaKey::keychainCleanupTag, 0);
    if (!eduMode_ || tag != 0) return;
    const Task cleanedUp =
        weakly(this, [](SDVelmarIDAgent& self) { self.setMetaInfoValue(cleanedUpTag, metaKey::keychainCleanupTag); });
    Program::current().background([tag, cleanedUp] {
        account_log.warning("Keychainc cleanup tag %d < %d. Remove all items", tag, cleanedUpTag);
        if (removeAllAccountItemsFromKeychain()) SFMainQueue()->async(cleanedUp);
    });
}

void SDVelmarIDAgent::ensurePushStarted() {
    if (pushConnection_) return;
    if (!state_.agentEnabled) return account_log.info("VXA disabled");
    pushConnection_.emplace(state_.pushEnvironment, pushPort, dispatchQueue_);
    pushConnection_->setDelegate(this);
    pushConnection_->setEnabledTopics({std::string(pushTopic)});
    pushConnection_->requestTokenForTopic(std::string(pushTopic));
    account_log.info("Started push agent with environment %{public}@", pushConnection_->environment);
}

void SDVelmarIDAgent::ensurePushStopped() {
    if (!pushConnection_) return;
    pushConnection_.reset();
    account_log.info("Invalidated push agent");
}

void SDVelmarIDAgent::didReceivePublicToken(PXSConnection&, const std::string& token) {
    account_log.info("Received public push token '%@...'", token.substr(0, loggedTokenLength));
}

void SDVelmarIDAgent::didReceiveToken(PXSConnection&, const std::string& token, const std::string& topic) {
    account_log.info("Received push token '%@...', topic '%{public}@', identifier '(null)'",
                     token.substr(0, loggedTokenLength), topic);
}

void SDVelmarIDAgent::didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) {
    pushReceived(message.topic);
}

void SDVelmarIDAgent::pushReceived(const std::string& topic) {
    dispatchQueue_->assertCurrent();
    account_log.warning("Received push notification topic '%{public}@'", topic);
    updateMyInfo();
}

void SDVelmarIDAgent::setMetaInfoValue(const Value& value, std::string_view key) {
    if (!state_.dbManager) return;
    Dictionary metaInfo = state_.metaInfo();
    if (value.isNull())
        metaInfo.erase(key);
    else
        metaInfo[key] = value;
    state_.dbManager->setMetaInfo(metaInfo);
}

Date SDVelmarIDAgent::now() const { return dispatchQueue_->engine.wallTime(); }

SDVelmarIDAgent::Snapshot SDVelmarIDAgent::snapshot() const {
    const std::lock_guard lock(mutex_);
    return state_;
}

std::optional<SFVelmarIDAccount> SDVelmarIDAgent::Snapshot::account(const std::string& id) const {
    return dbManager ? dbManager->accountForVelmarID(id) : std::nullopt;
}

Dictionary SDVelmarIDAgent::Snapshot::metaInfo() const { return dbManager ? dbManager->metaInfo() : Dictionary(); }

std::optional<SFVelmarIDAccount> SDVelmarIDAgent::accountForVelmarID(const std::string& velmarID) const {
    const auto account = snapshot().account(velmarID);
    account_log.info("Account for %@:\n%@", velmarID, account);
    return account;
}

std::optional<SFVelmarIDAccount> SDVelmarIDAgent::myAccount() const {
    const Snapshot state = snapshot();
    return state.account(state.velmarID);
}

std::optional<SigningIdentity> SDVelmarIDAgent::copyIdentityForVelmarID(const std::string& velmarID) const {
    const auto dbManager = snapshot().dbManager;
    const auto identity = dbManager ? dbManager->identityForVelmarID(velmarID) : std::nullopt;
    account_log.info("KeychainIdentity for %@:\n%@", velmarID, identity);
    if (!identity) return {};
    const auto signing = identity->copyIdentity();
    return signing ? std::optional(*signing) : std::nullopt;
}

Dictionary SDVelmarIDAgent::validationRecordInfoForVelmarID(const std::string& velmarID) const {
    const auto account = snapshot().account(velmarID);
    if (!account || !account->validationRecord || account->validationRecord->data.empty()) return {};
    return {{kVelmarIDAccountValidationRecordData, account->validationRecord->data}};
}
