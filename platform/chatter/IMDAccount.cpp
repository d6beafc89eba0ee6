/*
 * Holds one account's defaults, status and session, and tells the listeners of its service when
 * the defaults or the status change. New values are checked before they replace the old ones.
 * Until the controller has added the account and hub_ is set, changes are kept in memory, but
 * neither saved nor told.
 */
#include "platform/chatter/IMDAccount.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/queues/Program.h"
#include "platform/settings/AccountFacts.h"
#include "platform/values/Binary.h"
#include "platform/values/PropertyList.h"

IMDAccount::IMDAccount(const IMDService& service, std::string accountID, Dictionary defaults)
    : service(service), accountID(std::move(accountID)), defaults_(std::move(defaults)) {}

bool IMDAccount::canKeep(const Value& value) {
    constexpr int depthMax = 16;
    constexpr std::size_t memoryMax = 1 << 20;
    const binary::Extent extent = binary::extentOf(value);
    // At most 16 levels and 1 << 20 = 1048576 bytes, both inclusive.
    return plist::canHold(value) && extent.depth <= depthMax && extent.memory() <= memoryMax;
}

Broadcaster IMDAccount::listeners() const {
    if (!hub_) return {};
    return hub_->daemon.broadcasterForService(service.internalName, hub_->daemon.currentMessageContext);
}

bool IMDAccount::writeAccountDefaults(const Dictionary& changed) {
    Dictionary all = defaults_;
    all.merge(changed);
    // Keys set to null go before the check, since a property list cannot hold null. The check
    // covers the merged whole, so many small changes cannot add up to too much, and a refusal
    // leaves the old defaults untouched.
    for (const Entry& entry : changed)
        if (entry.value.isNull()) all.erase(entry.key);
    if (!canKeep(all)) {
        warning_log.warning("Refusing defaults for account %@ that cannot be kept", accountID);
        return false;
    }
    // Defaults that come out the same count as a success, but are neither saved nor told again.
    if (std::exchange(defaults_, all) == all || !hub_) return true;
    hub_->accounts.save();
    listeners().send("account:defaultsChanged:", accountID, defaults_);
    return true;
}

void IMDAccount::changeStatus(const Value& status) {
    // Null skips the check, as it clears the status. Unlike the defaults, a status is not saved
    // here, and it is told even if it is the same.
    if (!status.isNull() && !canKeep(status)) return warning_log.warning("Refusing a status for account %@", accountID);
    status_ = status;
    listeners().send("account:statusChanged:", accountID, status_);
}

bool IMDAccount::isManaged() const {
    // hub_ is used without a test of its own, so fromFacts_ may be true only for an account that
    // has been added. The same holds for the waiting count below.
    return fromFacts_ && !service.usesSIM() && Facts(hub_->program.device).get(facts::accountManaged);
}

void IMDAccount::setWasDisabledAutomatically(bool disabled) {
    if (std::exchange(disabledAutomatically_, disabled) != disabled && hub_) hub_->accounts.save();
}

Dictionary IMDAccount::accountInfoToPost() const {
    Dictionary info{
        {"accountID", accountID},
        {"service", service.internalName},
        {"loginID", loginID()},
        {"isActive", active_},
        {"defaults", defaults_},
        {"loginStatus", static_cast<std::uint32_t>(session_ ? session_->loginStatus() : LoginStatus::loggedOut)},
        {"loginStatusMessage", session_  ? session_->loginStatusMessage()
                               : active_ ? "this device is not signed in to it"
                                         : "it is switched off"}};
    // Status, addresses and waiting count are left out where they do not apply, so a reader must
    // expect them to be missing.
    if (!status_.isNull()) info["status"] = status_;
    if (session_) info["addresses"] = toArray(session_->addresses());
    if (fromFacts_) info["waitingCount"] = orEmpty(hub_->store.messages.unsentCount(service.internalName));
    return info;
}
