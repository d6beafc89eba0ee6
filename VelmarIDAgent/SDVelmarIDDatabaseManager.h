#pragma once

#include <mutex>

#include "platform/settings/Defaults.h"
#include "vuvidir/SFVelmarIDRecords.h"

// Keeps the record of the one signed-in account, the agent's meta-info and the people who were looked up, and writes
// each change to the daemon's defaults at once. Keychain items that the record no longer names are removed. Changes of
// the identity and of the validation record are announced on the main queue. For any queue.
class SDVelmarIDDatabaseManager {
public:
    static std::shared_ptr<SDVelmarIDDatabaseManager> sharedManager();
    SDVelmarIDDatabaseManager();

    std::optional<SFVelmarIDAccount> accountForVelmarID(const std::string& velmarID) const;
    std::optional<SFVelmarIDIdentity> identityForVelmarID(const std::string& velmarID) const;

    void addVelmarID(const std::string& velmarID);  // in the place of any other
    void removeVelmarID(const std::string& velmarID);
    std::optional<std::string> storedVelmarID() const;
    void setIdentity(const std::optional<SFVelmarIDIdentity>& identity, const std::string& velmarID);
    void setIdentityLinkedToCurrentUser(bool linked, const std::string& velmarID);
    void setCertificateToken(const std::string& token, const Keychain::Reference& privateKeyPersistentReference,
                             const std::string& velmarID);
    void setContactInfo(const std::optional<SFVelmarIDContactInfo>& contactInfo,
                        const std::optional<SFVelmarIDValidationRecord>& validationRecord, const std::string& velmarID);
    // Removes those that the stored account does not name.
    void discardKeychainItems(const std::vector<Keychain::Reference>& items);

    Dictionary metaInfo() const;
    void setMetaInfo(const Dictionary& metaInfo);

    // Under its matched value, and only while the account that has asked is the stored one.
    void addPersonInfoToCache(const SFVelmarIDPersonInfo& person, const std::string& velmarID);
    std::optional<SFVelmarIDPersonInfo> cachedPersonInfoWithEmailOrPhone(const std::string& emailOrPhone) const;
    void clearPersonInfoCache();

    // These dates are not stored.
    void setLastConnectionDate(Date date);
    void setLastSuccessfulConnectionDate(Date date);
    Dictionary statusInfo() const;

private:
    void changeAccount(const std::string& velmarID, const std::function<void(SFVelmarIDAccount&)>& change);
    void setAccountLocked(std::optional<SFVelmarIDAccount> account);
    void discardKeychainItemsLocked(const std::vector<Keychain::Reference>& items) const;
    Value read(std::string_view key, const ClassNames& allowed) const;
    bool write(std::string_view key, const Value& value) const;

    const Defaults defaults_;

    mutable std::mutex mutex_;
    std::optional<SFVelmarIDAccount> account_;
    Dictionary metaInfo_;
    Dictionary personInfoCache_;  // archived, by address or number as it was searched
    std::optional<Date> lastConnectionDate_, lastSuccessfulConnectionDate_;
};
