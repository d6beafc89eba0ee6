#include "platform/apps/SavedPasswords.h"

#include "platform/keychain/KeychainItem.h"

Result<void> savePassword(const std::string& site, const std::string& user, std::string_view password) {
    for (int number = 1;; ++number) {
        Dictionary query{{kKeychainClass, kKeychainClassGenericPassword},
                         {kKeychainAttrAccessGroup, kSavedPasswordsAccessGroup},
                         {kKeychainAttrService, site},
                         {kKeychainAttrAccount, number == 1 ? user : user + " " + std::to_string(number)}};
        Dictionary item = query;
        item.merge({{kKeychainAttrLabel, user},
                    {kKeychainAttrAccessible, kKeychainAttrAccessibleWhenUnlocked},
                    {kKeychainValueData, toBytes(password)}});
        KeychainStatus status = KeychainItemAdd(item);
        if (status == kKeychainDuplicateItem) {
            query[kKeychainReturnData] = true;
            Value saved;
            status = KeychainItemCopyMatching(query, &saved);
            if (status == kKeychainSuccess && saved != item.at(kKeychainValueData)) continue;
        }
        return status == kKeychainSuccess ? Error() : statusError(status, std::string(KeychainStatusText(status)));
    }
}
