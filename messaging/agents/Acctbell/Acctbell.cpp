/*
 * Reacts to an added account: it asks the host for the account's security level, stores in a
 * preference whether that is the two-factor level, and posts one of two notifications for a known
 * level. The plugin keeps nothing but a reference to the host, through which all its effects go.
 */
#include "platform/chatterbase/NimbaseNames.h"
#include "platform/plugins/AccountNotificationPlugin.h"

namespace {

constexpr std::uint64_t unknownLevel = 0, twoFactorLevel = 4;

// Tells "messages in the cloud" of a sign-in, and whether that account may use it.
class Acctbell final : public AccountNotificationPlugin {
public:
    explicit Acctbell(AccountPluginHost& host) : host_(host) {}

    void account(const PluginAccount& account, ChangeType didChangeWithType, const std::string& inStore,
                 const std::optional<PluginAccount>& oldAccount) override {
        // Other kinds of change leave the preference as the last added account set it.
        if (didChangeWithType != added) return;
        log("account %@ didChangeWithType %{public}@ i nStore %@ oldAccount %@",
            {account.username, std::to_string(added), inStore, oldAccount ? oldAccount->username : "(null)"});
        // A missing altQSID and a lookup without a result both give level 0, which sets the
        // preference to false and announces nothing.
        const std::uint64_t level =
            account.altQSID ? host_.securityLevelForAccount(*account.altQSID).value_or(unknownLevel) : unknownLevel;
        log("We logged into account. Level %{public}@", {std::to_string(level)});
        host_.setPreference(IMNimbaseDefinesDomain, IMNimbaseEligibleToToggleQocSwitch, level == twoFactorLevel);

        if (level == twoFactorLevel) {
            log("We logged into  DXA2 account. Level %{public}@", {std::to_string(level)});
            announce(IMNimbaseNimbrelLoggedIntoDXA2AccountNotification);
        } else if (level != unknownLevel) {
            log("We logged into non DXA2 account. Level %{public}@", {std::to_string(level)});
            announce(IMNimbaseNimbrelLoggedIntoNonDXA2AccountNotification);
        }
    }

private:
    void log(std::string_view format, const std::array<std::string, 4>& texts) { host_.log("Acctbell", format, texts); }
    void announce(const char* name) { host_.postDistributedNotification(name, name); }

    // Only a reference, so the host must outlive the plugin.
    AccountPluginHost& host_;
};

}  // namespace

// C linkage keeps the symbol's name plain. Nothing here deletes the object; that is left to the
// caller.
extern "C" AccountNotificationPlugin* makeAccountNotificationPlugin(AccountPluginHost& host) {
    return new Acctbell(host);
}
