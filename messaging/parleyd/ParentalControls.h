#pragma once

#include <map>

#include "platform/chatterbase/ParentalControlsProtocol.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Value.h"

class IMDAccount;
class IMDAccountController;

inline constexpr const char* managedPreferencesChangedNotification = "ManagedPreferencesChangedNotification";

struct ParentalControlsService {
    bool disableService = false, forceWhiteList = false;
    std::set<std::string> whitelist;
};

// Says what is forbidden, and switches accounts off and on again when that changes. This system has no source for its
// settings, so every update leaves it inactive. Lives on the main queue; owned by the daemon.
class ParentalControls final : public ParentalControlsProtocol {
public:
    explicit ParentalControls(IMDAccountController& accounts) : accounts_(accounts) {}

    void start();  // the first update, which posts nothing

    static Value objectForKey(std::string_view key);  // the daemon's persistent property, as the preferences have it

    bool active() const override { return active_; }
    bool disableAV() const override { return active_ && disableAV_; }
    bool forceChatLogging() const override { return active_ && forceChatLogging_; }
    bool disableService(const std::string& service) override;
    bool forceWhitelistForService(const std::string& service) override;
    std::optional<std::set<std::string>> whitelistForService(const std::string& service) override;
    bool disableAccount(const IMDAccount& account);
    void updateAccountActivation() override;

    bool shouldPostNotifications = false;

private:
    void _updateParentalSettings();

    IMDAccountController& accounts_;
    std::map<std::string, ParentalControlsService> parentalControls_;  // by the service's internal name
    bool active_ = false, disableAV_ = false, forceChatLogging_ = false;
    std::vector<Subscription> changes_;
};
