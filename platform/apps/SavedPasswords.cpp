/*
 * Keeps web site passwords as generic keychain items and reads them back in two steps. Saving
 * tries one account name after another until it meets the same password or a free name. Listing
 * gives attributes and a persistent reference for each item but no password; copyPassword later
 * fetches the one behind such a reference. A keychain status that the code has no use for leaves
 * as an error through errorOfKeychain.
 */
#include "platform/apps/SavedPasswords.h"

#include "platform/keychain/KeychainItem.h"

namespace {

Error errorOfKeychain(KeychainStatus status) {
    return status == kKeychainSuccess ? Error() : statusError(status, std::string(KeychainStatusText(status)));
}

}  // namespace

Result<std::string> savePassword(const std::string& site, const std::string& user, std::string_view password) {
    Dictionary item{{kKeychainClass, kKeychainClassGenericPassword},
                    {kKeychainAttrAccessGroup, kSavedPasswordsAccessGroup},
                    {kKeychainAttrService, site},
                    {kKeychainAttrLabel, user},
                    {kKeychainAttrAccessible, kKeychainAttrAccessibleWhenUnlocked},
                    {kKeychainValueData, toBytes(password)}};
    for (int number = 1;; ++number) {
        // If "anna" has another password, the second round tries "anna 2". Saving that second
        // password again finds it there and adds nothing. The label set above stays "anna" in
        // every round.
        item[kKeychainAttrAccount] = number == 1 ? user : user + " " + std::to_string(number);
        const Dictionary anyOfThatName{{kKeychainClass, kKeychainClassGenericPassword},
                                       {kKeychainAttrService, site},
                                       {kKeychainAttrAccount, item.at(kKeychainAttrAccount)},
                                       {kKeychainAttrSynchronizable, kKeychainAttrSynchronizableAny},
                                       {kKeychainReturnData, true}};
        Value saved;
        KeychainStatus status = KeychainItemCopyMatching(anyOfThatName, &saved);
        if (status == kKeychainSuccess && saved != item.at(kKeychainValueData)) continue;
        if (status == kKeychainItemNotFound) status = KeychainItemAdd(item);
        if (status == kKeychainSuccess) return item.get(kKeychainAttrAccount, "");
        // A name taken between the lookup and the adding comes back as a duplicate, and the loop
        // goes on to the next number.
        if (status != kKeychainDuplicateItem) return errorOfKeychain(status);
    }
}

Result<SecureBytes> SavedPassword::copyPassword() const {
    Value found;
    const KeychainStatus status =
        KeychainItemCopyMatching({{kKeychainValuePersistentRef, reference}, {kKeychainReturnData, true}}, &found);
    if (status != kKeychainSuccess) return errorOfKeychain(status);
    Bytes& data = *found.as<Bytes>();
    // The copy must come first, since the wipe clears the plain bytes that the lookup delivered.
    SecureBytes password = secureCopy(data);
    wipe(data.data(), data.size());
    return password;
}

Result<std::vector<SavedPassword>> savedPasswords() {
    Value found;
    const KeychainStatus status =
        KeychainItemCopyMatching({{kKeychainClass, kKeychainClassGenericPassword},
                                  {kKeychainAttrAccessGroup, kSavedPasswordsAccessGroup},
                                  {kKeychainAttrSynchronizable, kKeychainAttrSynchronizableAny},
                                  {kKeychainReturnAttributes, true},
                                  {kKeychainReturnPersistentRef, true},
                                  {kKeychainMatchLimit, kKeychainMatchLimitAll}},
                                 &found);
    std::vector<SavedPassword> all;
    // Having no items is an empty list, not a failure.
    if (status == kKeychainItemNotFound) return all;
    if (status != kKeychainSuccess) return errorOfKeychain(status);
    for (const Value& each : *found.as<Array>()) {
        const Dictionary& item = *each.as<Dictionary>();
        const std::string account = item.get(kKeychainAttrAccount, ""), label = item.get(kKeychainAttrLabel, "");
        // The label counts as the real name only where the account is that label with a space
        // behind it: "anna 2" labelled "anna" gives "anna". An account "anna" without a label
        // stays "anna".
        all.push_back({item.get(kKeychainAttrService, ""), account, account.starts_with(label + " ") ? label : account,
                       item.get(kKeychainValuePersistentRef, Bytes())});
    }
    return all;
}
