#include "Daemon/kinhop/KinhopKeychain.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "platform/keychain/KeychainItem.h"

namespace kinhop::keychain {
namespace {

constexpr std::string_view decryptionAccount = "kinhop-decryption-key";

Dictionary baseDict(std::string_view description) {
    constexpr std::string_view group = "com.velmar.kinvale.encryption";
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrService, group},
            {kKeychainAttrAccessGroup, group},
            {kKeychainAttrDescription, description}};
}

Dictionary withAccount(Dictionary attributes, const std::string& account) {
    attributes.merge({{kKeychainAttrAccount, account}, {kKeychainAttrLabel, account}});
    return attributes;
}

// Without an account or a label it matches every device's.
Dictionary allDecryptionKeys() { return baseDict("Kinhop Decryption Key"); }

bool deleteAll(const Dictionary& query) {
    const KeychainStatus status = KeychainItemDelete(query);
    return status == kKeychainSuccess || status == kKeychainItemNotFound;
}

}  // namespace

Dictionary baseDictWrappingKey() {
    Dictionary attributes = withAccount(baseDict("Kinhop Wrapping Key"), "kinhop-wrapping-key");
    attributes[kKeychainAttrSynchronizable] = true;
    return attributes;
}

Dictionary baseDictEncryptionKey() {
    return withAccount(baseDict("Kinhop Encryption Key"), "kinhop-own-encryption-key");
}

Dictionary baseDictDecryptionKeyForDeviceIdentifier(const std::string& device) {
    return withAccount(allDecryptionKeys(), formatText("%@-%@", decryptionAccount, device));
}

std::optional<Bytes> loadKeyDataRepresentationWithBaseDict(Dictionary baseDict) {
    baseDict[kKeychainReturnData] = true;
    Value data;
    const KeychainStatus status = KeychainItemCopyMatching(baseDict, &data);
    if (status) kinhop_log.error("KeychainItemCopyMatching baseDict failed with error %d", status);
    return data.to<Bytes>();
}

// A dictionary's description gives only the length of its bytes, so no line here holds the key.
bool saveKeyDataRepresentation(const Bytes& data, const Dictionary& baseDict) {
    const Dictionary written{{kKeychainValueData, data},
                             {kKeychainAttrAccessible, kKeychainAttrAccessibleAfterFirstUnlockThisDeviceOnly}};
    Dictionary item = baseDict;
    item.merge(written);
    if (KeychainItemAdd(item) == kKeychainSuccess) return true;
    const KeychainStatus updated = KeychainItemUpdate(baseDict, written);
    if (updated == kKeychainSuccess) return true;

    kinhop_log.notice("Failed to update keychain item with error %d for query %@ attributesToUpdate %@", updated,
                      baseDict, written);
    if (const KeychainStatus deleted = KeychainItemDelete(baseDict))
        kinhop_log.notice("Failed to delete keychain item with error %d for query %@", deleted, baseDict);
    const KeychainStatus added = KeychainItemAdd(item);
    if (added) kinhop_log.notice("Failed to add keychain item with error %d for attributes %@", added, item);
    return added == kKeychainSuccess;
}

bool deleteEncryptionAndDecryptionKeys() {
    const bool own = deleteAll(baseDictEncryptionKey()), others = deleteAll(allDecryptionKeys());
    kinhop_log.notice("Successfully deleted encryption key:%{public}@, decryption keys:%{public}@", yesOrNo(own),
                      yesOrNo(others));
    return own && others;
}

std::vector<Dictionary> allKeys() {
    std::vector<Dictionary> items;
    const auto search = [&](Dictionary query, std::string_view accountPrefix, int level, std::string_view failure) {
        query.merge({{kKeychainReturnAttributes, true}, {kKeychainMatchLimit, kKeychainMatchLimitAll}});
        Value found;
        if (const KeychainStatus status = KeychainItemCopyMatching(query, &found))
            logPrint(kinhop_log, level, failure, status);
        for (const Value& each : found.to<Array>().value_or(Array()))
            if (const auto* item = each.as<Dictionary>())
                if (item->get(kKeychainAttrAccount, "").starts_with(accountPrefix)) items.push_back(*item);
    };
    search(baseDictWrappingKey(), "", logLevel::notice,
           "KeychainItemCopyMatching wrappingKeyQuery failed with error %d");
    search(baseDictEncryptionKey(), "", logLevel::error,
           "KeychainItemCopyMatching encryptionKeyQuery failed with error %d");
    search(allDecryptionKeys(), decryptionAccount, logLevel::error,
           "KeychainItemCopyMatching decryptionKeysQuery failed with error %d");
    return items;
}

}  // namespace kinhop::keychain
