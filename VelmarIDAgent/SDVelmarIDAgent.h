#pragma once

#include <set>

#include "Daemon/status/AccountChange.h"
#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "VelmarIDAgent/AccountStep.h"
#include "VelmarIDAgent/PersonLookups.h"
#include "VelmarIDAgent/SDVelmarIDIdentityRequest.h"
#include "VelmarIDAgent/ServerAnswers.h"
#include "platform/push/PXSConnection.h"

// The keys of the agent's meta-info.
namespace metaKey {
inline constexpr std::string_view lastSignInDate = "LastSignInDate";
inline constexpr std::string_view lastSignOutDate = "LastSignOutDate";
inline constexpr std::string_view lastSignOutVelmarID = "LastSignOutVelmarID";
inline constexpr std::string_view lastAllGoodDate = "LastAllGoodDate";
inline constexpr std::string_view lastKeyVerificationDate = "LastKeyVerificationDate";
inline constexpr std::string_view lastKeychainCountDate = "LastKeychainCountDate";
inline constexpr std::string_view keychainCleanupTag = "KeychainCleanupTag";
}  // namespace metaKey

// Gets the signed-in account its signing identity and its validation record from the account server, keeps both
// current, and finds out which account stands behind a peer. One for each daemon.
//
// It works on the main queue. Its public functions are for any queue: those that change something post there, and
// those that answer at once read a snapshot and wait for no queue.
class SDVelmarIDAgent final : public std::enable_shared_from_this<SDVelmarIDAgent>, private PXSConnectionDelegate {
public:
    using RequestCompletion = std::function<void(Result<std::string>)>;
    using IdentityCompletion = std::function<void(Result<SDVelmarIDVerifiedIdentity>)>;

    static std::shared_ptr<SDVelmarIDAgent> sharedAgent();  // activated soon after the first call
    SDVelmarIDAgent();
    void published();

    void prefsChanged();
    void invalidate();  // on the main queue

    // "requestType" says what to do. The completion is optional, and comes on the main queue.
    void requestWithInfo(Dictionary info, RequestCompletion completion);

    Dictionary statusInfo() const;
    std::optional<Dictionary> accountStatusForVelmarID(const std::string& velmarID) const;  // of the current id only
    SFVelmarIDAccountState accountStateForVelmarID(const std::string& velmarID) const;      // of another: unknown
    std::optional<SFVelmarIDAccount> accountForVelmarID(const std::string& velmarID) const;
    std::optional<SFVelmarIDAccount> myAccount() const;
    std::optional<SigningIdentity> copyIdentityForVelmarID(const std::string& velmarID) const;
    Dictionary validationRecordInfoForVelmarID(const std::string& velmarID) const;
    std::string detailedDescription() const;
    bool eduModeEnabled() const { return eduMode_; }

    // From the cache or from the account server. Without a queue these answer on the main one.
    void personInfoWithEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                    PersonLookups::Completion completion);
    void queryVerifiedIdentityForEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                              IdentityCompletion completion);
    void verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone, std::shared_ptr<Queue> queue,
                                         IdentityCompletion completion);
    std::optional<SDVelmarIDVerifiedIdentity> verifiedIdentityForEmailOrPhone(
        const std::string& emailOrPhone);  // waits
    // Says whose the chain is, and not that the address is that account's: the validation record has to show that.
    static Result<SDVelmarIDVerifiedIdentity> verifiedIdentityForCertificateChain(const CertificateChain& chain,
                                                                                  const std::string& emailOrPhone);

private:
    // What other queues may read.
    struct Snapshot {
        bool agentEnabled = false;
        std::string pushEnvironment = "production";
        std::string velmarID;                                  // empty: none
        std::shared_ptr<SDVelmarIDDatabaseManager> dbManager;  // from the first verify pass on an unlocked device
        bool identityRequestRunning = false;

        std::optional<SFVelmarIDAccount> account(const std::string& id) const;
        Dictionary metaInfo() const;
        SFVelmarIDAccountState accountState() const;
    };

    // SDVelmarIDAgent.cpp
    Snapshot snapshot() const;
    template <class T>
    void update(T Snapshot::*field, std::type_identity_t<T> value) {
        const std::lock_guard lock(mutex_);
        state_.*field = std::move(value);
    }
    void activate();
    void readPreferences();
    void addObservers();
    void ensureEduModeDevicesAreCleanedUp();
    void ensurePushStarted();
    void ensurePushStopped();
    void didReceivePublicToken(PXSConnection&, const std::string& token) override;
    void didReceiveToken(PXSConnection&, const std::string& token, const std::string& topic) override;
    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) override;
    void pushReceived(const std::string& topic);
    void setMetaInfoValue(const Value& value, std::string_view key);
    Date now() const;

    // AgentRequests.cpp
    void performRequest(const Dictionary& info, const RequestCompletion& completion);
    Result<void> performServerTask(SDVelmarIDServerTask::Type type, const Dictionary& info,
                                   const RequestCompletion& completion);
    Result<void> createAndFetchCertificate(const Dictionary& info, const RequestCompletion& completion);
    Result<void> performOtherTask(const std::string& requestType, const Dictionary& info);

    // AgentVerify.cpp
    void verifyState();
    void takeNextStep();
    void attachDatabase();
    void verifyAccount(const SFVelmarIDAccount& account);
    void verifyStateWithDelay(Duration delay);
    void updateVelmarID();
    void cleanUpAccount(const SFVelmarIDAccount& account);
    void clearAccount();
    void updateMyInfo();
    void startOver();
    Result<void> performKeyVerificationForIdentity(const SFVelmarIDIdentity& identity);
    void performKeychainCount();
    void handleAccountChange(const AccountChange& change);
    void handleKeyBagFirstUnlockNotification();
    void handleUILockStatusChangedNotification();
    void handleUILockStatusChange();
    void ensurePeriodicVerifyTimerStarted();
    void ensurePeriodicVerifyTimerStopped();
    void schedulePeriodicVerify();
    void handlePeriodicVerifyTimerFired();

    // AgentServerSteps.cpp
    void startServerStep(AccountStep step, const SFVelmarIDAccount& account);
    void requestIdentity(const SFVelmarIDAccount& account);
    void handleReceivedCertificateToken(const std::string& token, const Keychain::Reference& privateKey);
    Result<void> handleReceivedIdentity(const Result<SFVelmarIDIdentity>& identity);
    void dropIdentityRequest();
    void requestInfo(const SFVelmarIDAccount& account);
    Result<void> handleInfoResponse(const Result<Dictionary>& response, const std::string& serialNumber);
    void handleCertificateStatusUpdate(CertificateStatus status);
    void dropInfoRequest();
    void handleServerTaskCompletion(AccountStep step, const Error& error);
    void ensureThrottledRetryTimerStarted(const Error& failure);
    std::uint64_t secondsUntilRetry(const Error& failure);
    void ensureThrottledRetryTimerStopped();

    const std::shared_ptr<Queue> dispatchQueue_ = SFMainQueue();
    const Date creationDate_ = now();
    const bool eduMode_;
    const std::shared_ptr<PersonLookups> lookups_ = std::make_shared<PersonLookups>();

    // The main queue alone changes the state, through update(), and so reads it without the lock.
    mutable std::mutex mutex_;
    Snapshot state_;

    bool linkIdentityEnabled_ = false;
    std::set<AccountStep> answeredSteps_;  // those that the server has answered since the agent last began to look
    int dueAgainSeconds_ = 0;              // the last wait after an answer that was due as it came; 0 once all is good
    std::shared_ptr<SDVelmarIDIdentityRequest> identityRequest_, testIdentityRequest_;
    std::shared_ptr<SDVelmarIDServerTask> infoRequest_, task_;
    std::optional<PXSConnection> pushConnection_;
    std::optional<Timer> periodicVerifyTimer_, throttledRetryTimer_;
    std::vector<Subscription> observers_;
};
