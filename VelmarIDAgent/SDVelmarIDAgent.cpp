#include "VelmarIDAgent/SDVelmarIDAgent.h"

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/AccountMetrics.h"
#include "VelmarIDAgent/KeychainUpkeep.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr std::string_view productionEnvironment = "production", developmentEnvironment = "development";
constexpr int cleanedUpTag = 1;

constexpr Duration lookupWaitMax = 15s;

bool isSwitchedOn(const Defaults& preferences, std::string_view key) {
    return preferences.integer(key).value_or(preferences.boolean(key).value_or(true)) != 0;
}

Result<SDVelmarIDVerifiedIdentity> identityOf(const Result<SFVelmarIDPersonInfo>& person,
                                              const std::string& emailOrPhone) {
    if (!person) {
        account_log.fault("### FindPerson failed with error %@", person.error());
        return person.error();
    }
    if (person->accountIdentifier.empty()) {
        account_log.fault("### No account identifier in person info object");
        return SFVelmarIDError(velmarIDStatus::noAccountIdentifier);
    }
    return SDVelmarIDVerifiedIdentity{person->accountIdentifier, emailOrPhone};
}

}  // namespace

std::shared_ptr<SDVelmarIDAgent> SDVelmarIDAgent::sharedAgent() { return Program::current().shared<SDVelmarIDAgent>(); }

void SDVelmarIDAgent::published() { dispatchQueue_->async(weakly(this, std::mem_fn(&SDVelmarIDAgent::activate))); }

void SDVelmarIDAgent::prefsChanged() {
    dispatchQueue_->async(weakly(this, std::mem_fn(&SDVelmarIDAgent::readPreferences)));
}

void SDVelmarIDAgent::activate() {
    account_log.info("Activate");
    readPreferences();
    upkeep_.addObservers();
    ensurePushStarted();
    upkeep_.ensurePeriodicVerifyTimerStarted();
    ensureEduModeDevicesAreCleanedUp();
}

void SDVelmarIDAgent::invalidate() {
    dispatchQueue_->assertCurrent();
    upkeep_.invalidate();
    lookups_->invalidate();
    push_.ensurePushStopped();
    tasks_.invalidate();
}

void SDVelmarIDAgent::readPreferences() {
    const Defaults preferences(sharingPreferencesDomain);
    bool updatePush = false, updatePeriodicVerifyTimer = false;

    if (state_->eduMode) account_log.notice("Device is in edu mode, agent disabled ");
    if (const bool enabled = !state_->eduMode && isSwitchedOn(preferences, "vxaEnabled");
        enabled != state_->agentEnabled) {
        account_log.notice("Agent Enabled: %{public}s -> %{public}s", yesOrNo(!enabled), yesOrNo(enabled));
        state_.update(&AgentState::Snapshot::agentEnabled, enabled);
        updatePush = updatePeriodicVerifyTimer = true;
        upkeep_.ensureThrottledRetryTimerStopped();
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
        environment != state_->pushEnvironment) {
        account_log.notice("Agent Push Environment: %{public}@ -> %{public}@", state_->pushEnvironment, environment);
        state_.update(&AgentState::Snapshot::pushEnvironment, environment);
        updatePush = true;
    }

    if (updatePush) {
        push_.ensurePushStopped();
        ensurePushStarted();
    }
    if (updatePeriodicVerifyTimer) {
        upkeep_.ensurePeriodicVerifyTimerStopped();
        upkeep_.ensurePeriodicVerifyTimerStarted();
    }
}

// The agent is disabled on such a device and never loads its meta-info, so this runs at every start.
void SDVelmarIDAgent::ensureEduModeDevicesAreCleanedUp() {
    const int tag = state_->metaInfo().get(metaKey::keychainCleanupTag, 0);
    if (!state_->eduMode || tag != 0) return;
    const Task cleanedUp = weakly(
        this, [](SDVelmarIDAgent& self) { self.state_.setMetaInfoValue(cleanedUpTag, metaKey::keychainCleanupTag); });
    Program::current().background([tag, cleanedUp] {
        account_log.warning("Keychainc cleanup tag %d < %d. Remove all items", tag, cleanedUpTag);
        if (removeAllAccountItemsFromKeychain()) SFMainQueue()->async(cleanedUp);
    });
}

void SDVelmarIDAgent::ensurePushStarted() {
    if (!state_->agentEnabled) return account_log.info("VXA disabled");
    push_.ensurePushStarted(state_->pushEnvironment);
}

void SDVelmarIDAgent::pushReceived(const std::string& topic) {
    dispatchQueue_->assertCurrent();
    account_log.warning("Received push notification topic '%{public}@'", topic);
    upkeep_.updateMyInfo();
}

std::optional<SFVelmarIDAccount> SDVelmarIDAgent::accountForVelmarID(const std::string& velmarID) const {
    const auto account = state_.snapshot().account(velmarID);
    account_log.info("Account for %@:\n%@", velmarID, account);
    return account;
}

std::optional<SFVelmarIDAccount> SDVelmarIDAgent::myAccount() const {
    const AgentState::Snapshot state = state_.snapshot();
    return state.account(state.velmarID);
}

std::optional<SigningIdentity> SDVelmarIDAgent::copyIdentityForVelmarID(const std::string& velmarID) const {
    const auto dbManager = state_.snapshot().dbManager;
    const auto identity = dbManager ? dbManager->identityForVelmarID(velmarID) : std::nullopt;
    account_log.info("KeychainIdentity for %@:\n%@", velmarID, identity);
    if (!identity) return {};
    const auto signing = identity->copyIdentity();
    return signing ? std::optional(*signing) : std::nullopt;
}

Dictionary SDVelmarIDAgent::validationRecordInfoForVelmarID(const std::string& velmarID) const {
    const auto account = state_.snapshot().account(velmarID);
    if (!account || !account->validationRecord || account->validationRecord->data.empty()) return {};
    return {{kVelmarIDAccountValidationRecordData, account->validationRecord->data}};
}

SFVelmarIDAccountState SDVelmarIDAgent::accountStateForVelmarID(const std::string& velmarID) const {
    const AgentState::Snapshot state = state_.snapshot();
    return state.velmarID == velmarID ? state.accountState() : SFVelmarIDAccountState::unknown;
}

std::optional<Dictionary> SDVelmarIDAgent::accountStatusForVelmarID(const std::string& velmarID) const {
    return !velmarID.empty() && state_.snapshot().velmarID == velmarID ? std::optional(statusInfo()) : std::nullopt;
}

Dictionary SDVelmarIDAgent::statusInfo() const {
    const AgentState::Snapshot state = state_.snapshot();
    Dictionary status = state.dbManager ? state.dbManager->statusInfo() : Dictionary();
    status["AccountState"] = static_cast<std::int64_t>(state.accountState());
    status["AgentDescription"] = state.detailedDescription();
    return status;
}

void SDVelmarIDAgent::requestWithInfo(Dictionary info, RequestCompletion completion) {
    if (!completion) completion = [](const Result<std::string>&) {};
    dispatchQueue_->async([self = shared_from_this(), info = std::move(info), completion = std::move(completion)] {
        self->performRequest(info, completion);
    });
}

void SDVelmarIDAgent::performRequest(const Dictionary& info, const RequestCompletion& completion) {
    const std::string requestType = info.get("requestType", "");
    const auto begun = tasks_.perform(requestType, state_->velmarID, info, completion);
    const Error error = begun ? begun->error() : performOtherTask(requestType, info).error();
    if (error) return completion(error);
    if (!begun) completion("Done");
}

Result<void> SDVelmarIDAgent::performOtherTask(const std::string& requestType, const Dictionary& info) {
    if (requestType == "triggerPush") {
        account_log.info("Trigger push");
        pushReceived("(null)");
    } else if (requestType == "triggerVerify") {
        account_log.info("Trigger verify");
        upkeep_.handlePeriodicVerifyTimerFired();
    } else if (requestType == "removeVelmarID") {
        account_log.info("Remove Velmar ID Request");
        upkeep_.clearAccount();
    } else if (requestType == "setMetaInfo") {
        account_log.info("Set Meta Info Request");
        const auto* key = info.find<std::string>("key");
        if (!key) return SFStatusError(kSFStatusParameter);
        // Any other value would make all of the stored meta-info unreadable.
        const Value& value = info.at("value");
        if (!value.isNull() && !plist::canHold(Dictionary{{*key, value}})) return SFStatusError(kSFStatusParameter);
        state_.setMetaInfoValue(value, *key);
    } else {
        account_log.fault("### Unsupported request type %@", requestType);
        return SFStatusError(kSFStatusParameter);
    }
    return {};
}

void SDVelmarIDAgent::personInfoWithEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                                 PersonLookups::Completion completion) {
    const AgentState::Snapshot state = state_.snapshot();
    lookups_->start(
        {emailOrPhone, state.velmarID, state.dbManager, queue ? queue : dispatchQueue_, std::move(completion)});
}

void SDVelmarIDAgent::queryVerifiedIdentityForEmailOrPhone(const std::string& emailOrPhone,
                                                           std::shared_ptr<Queue> queue,
                                                           IdentityCompletion completion) {
    if (!completion) return;
    personInfoWithEmailOrPhone(emailOrPhone, std::move(queue),
                               [emailOrPhone, completion](const Result<SFVelmarIDPersonInfo>& person) {
                                   completion(identityOf(person, emailOrPhone));
                               });
}

void SDVelmarIDAgent::verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                                      IdentityCompletion completion) {
    if (!completion) return;
    queryVerifiedIdentityForEmailOrPhone(
        emailOrPhone, std::move(queue), [emailOrPhone, completion](const Result<SDVelmarIDVerifiedIdentity>& identity) {
            account_log.info("Verified identity for %@: %@", emailOrPhone,
                             identity ? identity->accountIdentifier : "(null)");
            logUnexpectedEvent(UnexpectedEvent::identityLookup, "");
            completion(identity);
        });
}

std::optional<SDVelmarIDVerifiedIdentity> SDVelmarIDAgent::verifiedIdentityForEmailOrPhone(
    const std::string& emailOrPhone) {
    // Shared, since the answer may come after we have given up.
    const auto found = std::make_shared<std::optional<SDVelmarIDVerifiedIdentity>>();
    const Semaphore answered;
    verifiedIdentityForEmailOrPhone(emailOrPhone, Program::current().makeQueue("identity lookup"),
                                    [found, answered](const Result<SDVelmarIDVerifiedIdentity>& identity) {
                                        if (identity)
                                            *found = *identity;
                                        else
                                            account_log.error("### identity lookup failed with error=%@",
                                                              identity.error());
                                        answered.signal();
                                    });
    if (answered.wait(lookupWaitMax)) return *found;
    account_log.warning("account identity wait timed out");
    return {};
}

Result<SDVelmarIDVerifiedIdentity> SDVelmarIDAgent::verifiedIdentityForCertificateChain(
    const CertificateChain& chain, const std::string& emailOrPhone) {
    if (chain.empty() || emailOrPhone.empty()) return SFStatusError(kSFStatusParameter);
    TRY(SFVelmarIDVerifyCertificateChainSync(chain));
    const std::string commonName = TRY(SFVelmarIDCommonNameForCertificate(chain.front()));
    return SDVelmarIDVerifiedIdentity{commonName, emailOrPhone};
}
