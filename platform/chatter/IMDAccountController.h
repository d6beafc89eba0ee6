#pragma once

#include "platform/chatter/IMDAccount.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"

// All accounts. Those that the device's facts give come and go by themselves; clients may add further ones, which have
// no session. Lives on the main queue.
class IMDAccountController {
public:
    using Accounts = std::vector<IMDAccount*>;

    explicit IMDAccountController(Chatterhub& hub);

    // Reads the preferences and follows the facts from then on. Again: looks at the facts afresh.
    Result<void> load();
    bool isLoading() const { return !loaded_; }

    Accounts accounts() const;
    Accounts accountsForService(std::string_view service) const;
    Accounts activeAccountsForService(std::string_view service) const;
    IMDAccount* accountForAccountID(std::string_view accountID) const;

    std::vector<IMDServiceSession*> activeSessions() const;
    IMDServiceSession* sessionForAccount(std::string_view accountID) const;
    IMDServiceSession* anySessionForServiceName(std::string_view service) const;

    IMDAccount* addAccount(std::unique_ptr<IMDAccount> account);  // nullptr: its identifier is not to be had
    void setupAccount(IMDAccount& account);                       // activates it, if its service does so with new ones
    void removeAccount(IMDAccount& account);
    void activateAccounts(const std::vector<std::string>& accountIDs);
    void deactivateAccounts(const std::vector<std::string>& accountIDs);

    void save();  // if that fails it comes again

private:
    Result<void> restore();
    std::unique_ptr<IMDAccount> accountFrom(const Value& stored);
    static Dictionary storedForm(const IMDAccount& account);
    void takeAway(IMDAccount& account);
    void give(const IMDService& service, const std::string& accountID, const Facts& facts);
    Result<void> followFacts();
    void setActive(IMDAccount& account, bool active);
    void updateSession(IMDAccount& account);

    Chatterhub& hub_;
    std::vector<std::unique_ptr<IMDAccount>> accounts_;
    Dictionary awayAccounts_;  // by their IDs, as they are stored: the facts have taken them, and may give them back
    std::vector<std::string> givenByFacts_;  // when they were last looked at
    bool loaded_ = false;
    bool isDamaged_ = false;  // the preferences, which are then left as they are until the next start
    Subscription factChanges_;
    Backoff retry_;
    bool isUnsaved_ = false;
    const Subscription atExit_;
};
