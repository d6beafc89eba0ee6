/*
 * Answers what is forbidden for a service or an account, and brings the accounts into line with
 * it. start() subscribes to the notices of changed settings and makes the first update; each later
 * notice updates again and then loads the accounts. An update ends in updateAccountActivation,
 * which asks the same methods that others ask. While active_ is false, a service with a name is
 * not forbidden, but an empty name is forbidden regardless.
 */
#include "messaging/parleyd/ParentalControls.h"

#include "messaging/parleyd/DaemonProperties.h"
#include "platform/chatter/IMDAccountController.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/values/Text.h"

namespace {
constexpr Log parental_log{"ParentalControls"};
}

void ParentalControls::start() {
    const auto _managedPrefsNotification = [this](const Notification&) {
        _updateParentalSettings();
        (void)accounts_.load();
    };
    for (const char* name :
         {managedPreferencesChangedNotification, "VisaviDeviceRegistrationCapabilityChangedNotification",
          "VisaviDeviceCapabilityChangedNotification", "VisaviDeviceRestictionsChangedNotification"})
        changes_.push_back(
            NotificationCenter::current()->observeOn(Program::current().mainQueue, name, _managedPrefsNotification));
    _updateParentalSettings();
    // Raised only after the first update, so that the update made by start() itself can't post.
    shouldPostNotifications = true;
}

Value ParentalControls::objectForKey(std::string_view key) {
    // Without this, an empty key would look up the bare prefix as if it were a property.
    if (key.empty()) return {};
    return Defaults(messagingDaemonIdentifier).value(std::string(persistentPropertyPrefix).append(key));
}

bool ParentalControls::disableService(const std::string& service) {
    // The map is asked only while active. Its operator[] adds an entry with the defaults for an
    // unknown service, which forbids nothing; this is also why the method can't be const.
    return service.empty() || (active_ && parentalControls_[service].disableService);
}

bool ParentalControls::disableAccount(const IMDAccount& account) {
    return disableService(account.service.internalName);
}

bool ParentalControls::forceWhitelistForService(const std::string& service) {
    return service.empty() || (active_ && parentalControls_[service].forceWhiteList);
}

// An empty whitelist is answered as nullopt, so a set that is returned has at least one member. An
// empty service gets nullopt too, although the two questions above answer true for it.
std::optional<std::set<std::string>> ParentalControls::whitelistForService(const std::string& service) {
    if (service.empty() || !active_ || parentalControls_[service].whitelist.empty()) return std::nullopt;
    return parentalControls_[service].whitelist;
}

void ParentalControls::_updateParentalSettings() {
    // Remembers the old state for the post below. The lines that follow already log the new,
    // inactive one.
    const bool wasActive = std::exchange(active_, false);
    parental_log.info("Active: %{public}@", flagText(active()));
    parental_log.info("Disable AV: %{public}@", flagText(disableAV()));
    parental_log.info("Force Chat Logging: %{public}@", flagText(forceChatLogging()));
    for (const auto& [name, service] : parentalControls_) {
        parental_log.info("%{public}@ Disabled: %{public}@", name, flagText(service.disableService));
        parental_log.info("%{public}@ Force Whitelist: %{public}@", name, flagText(service.forceWhiteList));
        parental_log.info("%{public}@ Whitelist: %@", name,
                          join({service.whitelist.begin(), service.whitelist.end()}, ", "));
    }
    // Posts only when an update ends an active state; from inactive to inactive nothing is said.
    // The post comes before the accounts are switched.
    if (shouldPostNotifications && wasActive)
        NotificationCenter::current()->post(IMDManagedPreferencesChangedNotification, this);
    updateAccountActivation();
}

void ParentalControls::updateAccountActivation() {
    // Nothing is noted for later, so the accounts stay as they are until this is called again
    // after loading.
    if (accounts_.isLoading())
        return registration_log.notice("Waiting on account activate, the account controller isn't ready yet");
    parental_log.info(" Updating account activation if needed");
    for (IMDAccount* account : accounts_.accounts()) {
        // The mark for automatic disabling tells the two ways of being off apart. An active
        // account that becomes forbidden is switched off and marked; once it is allowed again, the
        // mark brings it back and is cleared. An inactive account without the mark was not
        // switched off here, and stays off.
        const bool forbidden = disableAccount(*account);
        if (account->isActive() && forbidden) {
            accounts_.deactivateAccounts({account->accountID});
            account->setWasDisabledAutomatically(true);
        } else if (!account->isActive() && !forbidden && account->wasDisabledAutomatically()) {
            parental_log.info("Re-activating a disabled account: %@", *account);
            accounts_.activateAccounts({account->accountID});
            account->setWasDisabledAutomatically(false);
            // Activation alone doesn't log in, so the session is asked to; an account without a
            // session is merely activated.
            if (IMDServiceSession* session = account->session()) session->login();
        }
    }
}
