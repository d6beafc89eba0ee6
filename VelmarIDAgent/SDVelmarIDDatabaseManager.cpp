#include "VelmarIDAgent/SDVelmarIDDatabaseManager.h"

#include <unistd.h>

#include <algorithm>

#include "Daemon/status/AccountLog.h"
#include "Daemon/status/Preferences.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace {

constexpr std::string_view accountKey = "VelmarIDAccount", metaInfoKey = "VelmarIDAgentMetaInfo",
                           personInfoCacheKey = "PersonInfoCache";

void announce(std::string_view name) {
    Program::current().mainQueue->async([name] {
        NotifyName(std::string(name)).post();
        NotificationCenter::current()->post(name);
    });
}

void announceChanges(const SFVelmarIDAccount& before, const SFVelmarIDAccount& after) {
    if (before.identity != after.identity) announce(SFVelmarIDIdentityDidChangeNotification);
    if (before.validationRecord != after.validationRecord) announce(SFVelmarIDValidationRecordDidChangeNotification);
}

}  // namespace

std::shared_ptr<SDVelmarIDDatabaseManager> SDVelmarIDDatabaseManager::sharedManager() {
    return Program::current().shared<SDVelmarIDDatabaseManager>();
}

SDVelmarIDDatabaseManager::SDVelmarIDDatabaseManager() : defaults_(daemonDefaultsDomain) {
    account_log.info("Reading Velmar ID account information from %{public}@", daemonDefaultsDomain);
    account_ = unarchive<SFVelmarIDAccount>(read(accountKey, SFVelmarIDAccount::archivedClasses()));
    metaInfo_ = read(metaInfoKey, {}).to<Dictionary>().value_or(Dictionary());
    personInfoCache_ =
        read(personInfoCacheKey, {SFVelmarIDPersonInfo::className}).to<Dictionary>().value_or(Dictionary());
    if (account_) announceChanges({}, *account_);
}

std::optional<SFVelmarIDAccount> SDVelmarIDDatabaseManager::accountForVelmarID(const std::string& velmarID) const {
    const std::lock_guard lock(mutex_);
    return account_ && account_->velmarID == velmarID ? account_ : std::nullopt;
}

std::optional<SFVelmarIDIdentity> SDVelmarIDDatabaseManager::identityForVelmarID(const std::string& velmarID) const {
    const auto account = accountForVelmarID(velmarID);
    return account ? account->identity : std::nullopt;
}

void SDVelmarIDDatabaseManager::addVelmarID(const std::string& velmarID) {
    const std::lock_guard lock(mutex_);
    if (!account_ || account_->velmarID != velmarID) setAccountLocked(SFVelmarIDAccount{.velmarID = velmarID});
}

void SDVelmarIDDatabaseManager::removeVelmarID(const std::string& velmarID) {
    const std::lock_guard lock(mutex_);
    if (!account_ || account_->velmarID != velmarID) return;
    setAccountLocked({});
    account_log.info("Removed account for Velmar ID %@ ", velmarID);
}

std::optional<std::string> SDVelmarIDDatabaseManager::storedVelmarID() const {
    const std::lock_guard lock(mutex_);
    return account_ ? std::optional(account_->velmarID) : std::nullopt;
}

void SDVelmarIDDatabaseManager::setIdentity(const std::optional<SFVelmarIDIdentity>& identity,
                                            const std::string& velmarID) {
    changeAccount(velmarID, [&](SFVelmarIDAccount& account) {
        if (account.identity != identity) {
            account_log.info("%{public}s identity object for %@. New identity object is %@",
                             account.identity ? "Replaced" : "Added", velmarID, identity);
            account.identity = identity;
        }
        account.altQSID = identity ? identity->altQSID : "";
    });
}

void SDVelmarIDDatabaseManager::setIdentityLinkedToCurrentUser(bool linked, const std::string& velmarID) {
    changeAccount(velmarID, [&](SFVelmarIDAccount& account) {
        if (!account.identity) return account_log.fault("### No identity for %@", velmarID);
        account.identity->linkedToCurrentUser = linked;
    });
}

void SDVelmarIDDatabaseManager::setCertificateToken(const std::string& token,
                                                    const Keychain::Reference& privateKeyPersistentReference,
                                                    const std::string& velmarID) {
    changeAccount(velmarID, [&](SFVelmarIDAccount& account) {
        if (std::exchange(account.certificateToken, token) != token)
            account.certificateTokenCreationDate =
                token.empty() ? std::nullopt : std::optional(Program::current().engine.wallTime());
        account.privateKeyPersistentReference = privateKeyPersistentReference;
    });
}

void SDVelmarIDDatabaseManager::setContactInfo(const std::optional<SFVelmarIDContactInfo>& contactInfo,
                                               const std::optional<SFVelmarIDValidationRecord>& validationRecord,
                                               const std::string& velmarID) {
    changeAccount(velmarID, [&](SFVelmarIDAccount& account) {
        account.contactInfo = contactInfo;
        account.validationRecord = validationRecord;
    });
}

void SDVelmarIDDatabaseManager::discardKeychainItems(const std::vector<Keychain::Reference>& items) {
    const std::lock_guard lock(mutex_);
    discardKeychainItemsLocked(items);
}

Dictionary SDVelmarIDDatabaseManager::metaInfo() const {
    const std::lock_guard lock(mutex_);
    return metaInfo_;
}

void SDVelmarIDDatabaseManager::setMetaInfo(const Dictionary& metaInfo) {
    const std::lock_guard lock(mutex_);
    if (std::exchange(metaInfo_, metaInfo) != metaInfo) write(metaInfoKey, metaInfo_);
}

void SDVelmarIDDatabaseManager::addPersonInfoToCache(const SFVelmarIDPersonInfo& person, const std::string& velmarID) {
    if (person.matchedValue.empty()) return;
    const std::lock_guard lock(mutex_);
    if (!account_ || account_->velmarID != velmarID) return;
    personInfoCache_[person.matchedValue] = archive(person);
    write(personInfoCacheKey, personInfoCache_);
    account_log.info("Added person info for %@ to cache", person.matchedValue);
}

std::optional<SFVelmarIDPersonInfo> SDVelmarIDDatabaseManager::cachedPersonInfoWithEmailOrPhone(
    const std::string& emailOrPhone) const {
    const std::lock_guard lock(mutex_);
    const auto person = unarchive<SFVelmarIDPersonInfo>(personInfoCache_.at(emailOrPhone));
    return person && !person->isStale() ? person : std::nullopt;
}

void SDVelmarIDDatabaseManager::clearPersonInfoCache() {
    const std::lock_guard lock(mutex_);
    personInfoCache_ = {};
    write(personInfoCacheKey, personInfoCache_);
}

void SDVelmarIDDatabaseManager::setLastConnectionDate(Date date) {
    const std::lock_guard lock(mutex_);
    lastConnectionDate_ = date;
}

void SDVelmarIDDatabaseManager::setLastSuccessfulConnectionDate(Date date) {
    const std::lock_guard lock(mutex_);
    lastSuccessfulConnectionDate_ = date;
}

Dictionary SDVelmarIDDatabaseManager::statusInfo() const {
    Dictionary status{{"DeviceUnlockedSinceBoot", Facts().wasUnlockedSinceBoot() ? 1 : 0},
                      {"PID", getpid()},
                      {"AccountRequiresUserAction", false}};
    const std::lock_guard lock(mutex_);
    if (lastConnectionDate_) status["LastConnectAttempt"] = *lastConnectionDate_;
    if (lastSuccessfulConnectionDate_) status["LastSuccessfulConnect"] = *lastSuccessfulConnectionDate_;
    return status;
}

void SDVelmarIDDatabaseManager::changeAccount(const std::string& velmarID,
                                              const std::function<void(SFVelmarIDAccount&)>& change) {
    const std::lock_guard lock(mutex_);
    if (!account_ || account_->velmarID != velmarID) return account_log.fault("### No account for %@", velmarID);
    SFVelmarIDAccount changed = *account_;
    change(changed);
    setAccountLocked(std::move(changed));
}

void SDVelmarIDDatabaseManager::setAccountLocked(std::optional<SFVelmarIDAccount> account) {
    if (account == account_) return;
    const SFVelmarIDAccount before = std::exchange(account_, std::move(account)).value_or(SFVelmarIDAccount());
    // When the write fails the old record is the one that the next start finds, and it needs its items.
    if (write(accountKey, account_ ? archive(*account_) : Value())) discardKeychainItemsLocked(before.keychainItems());
    announceChanges(before, account_.value_or(SFVelmarIDAccount()));
}

void SDVelmarIDDatabaseManager::discardKeychainItemsLocked(const std::vector<Keychain::Reference>& items) const {
    const auto named = account_.value_or(SFVelmarIDAccount()).keychainItems();
    for (const Keychain::Reference& item : items)
        if (std::ranges::count(named, item) == 0) SFVelmarIDRemoveKeychainItem(item);
}

Value SDVelmarIDDatabaseManager::read(std::string_view key, const ClassNames& allowed) const {
    const auto data = defaults_.bytes(key);
    if (!data) return {};
    const Result<Value> value = unarchivedValue(*data, allowed);
    if (!value) account_log.error("### Failed to unarchive %{public}@ pref value with error %@", key, value.error());
    return value.valueOr({});
}

bool SDVelmarIDDatabaseManager::write(std::string_view key, const Value& value) const {
    const Error error = defaults_.set(key, value.isNull() ? Value() : Value(archivedData(value))).error();
    if (error) account_log.error("### Failed to write %{public}@ pref value with error %@", key, error);
    return !error;
}
