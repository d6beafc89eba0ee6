#pragma once

#include "Daemon/status/SDVelmarIDVerifiedIdentity.h"
#include "VelmarIDAgent/AccountPush.h"
#include "VelmarIDAgent/AccountUpkeep.h"
#include "VelmarIDAgent/PersonLookups.h"
#include "VelmarIDAgent/RequestedTasks.h"

// Gets the signed-in account its signing identity and its validation record from the account server, keeps both
// current, and finds out which account stands behind a peer. One for each daemon.
//
// It works on the main queue. Its public functions are for any queue: those that change something post there, and
// those that answer at once read a snapshot and wait for no queue.
class SDVelmarIDAgent final : public std::enable_shared_from_this<SDVelmarIDAgent> {
public:
    using RequestCompletion = RequestedTasks::Completion;
    using IdentityCompletion = std::function<void(Result<SDVelmarIDVerifiedIdentity>)>;

    static std::shared_ptr<SDVelmarIDAgent> sharedAgent();  // activated soon after the first call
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
    std::string detailedDescription() const { return state_.snapshot().detailedDescription(); }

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
    void activate();
    void readPreferences();
    void ensureEduModeDevicesAreCleanedUp();
    void ensurePushStarted();
    void pushReceived(const std::string& topic);
    void performRequest(const Dictionary& info, const RequestCompletion& completion);
    Result<void> performOtherTask(const std::string& requestType, const Dictionary& info);

    const std::shared_ptr<Queue> dispatchQueue_ = SFMainQueue();
    AgentState state_;
    bool linkIdentityEnabled_ = false;
    AccountUpkeep upkeep_{state_};
    AccountPush push_{[this](const std::string& topic) { pushReceived(topic); }};
    RequestedTasks tasks_;
    const std::shared_ptr<PersonLookups> lookups_ = std::make_shared<PersonLookups>();
};
