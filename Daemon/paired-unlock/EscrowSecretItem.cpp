#include "Daemon/paired-unlock/EscrowSecretItem.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/keychain/KeychainItem.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view accessGroup = "com.velmar.conveyd";

Dictionary with(Dictionary query, const Dictionary& more) {
    query.merge(more);
    return query;
}

Dictionary legacyItemInAnyGroup() {
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrService, "UnlockServiceName"},
            {kKeychainAttrLabel, "com.velmar.Vuvidir.lock-escrow"}};
}

Dictionary legacyItem() { return with(legacyItemInAnyGroup(), {{kKeychainAttrAccessGroup, accessGroup}}); }

void wipeData(Value& value) {
    if (Bytes* const data = value.as<Bytes>(); data && !data->empty()) wipe(data->data(), data->size());
}

SecureBytes dataOfItem(const Dictionary& query) {
    Value data;
    if (KeychainItemCopyMatching(with(query, {{kKeychainReturnData, true}}), &data) || !data.as<Bytes>()) return {};
    SecureBytes secret = secureCopy(*data.as<Bytes>());
    wipeData(data);
    return secret;
}

Presence presenceOfItem(const Dictionary& query) {
    Value reference;
    const KeychainStatus status =
        KeychainItemCopyMatching(with(query, {{kKeychainReturnPersistentRef, true}}), &reference);
    if (status == kKeychainSuccess || status == kKeychainInteractionNotAllowed) return Presence::present;
    if (status == kKeychainItemNotFound) return Presence::absent;
    paired_unlock_log.error("Received unexpected KeychainItem error = %d", status);
    return Presence::unknown;
}

bool deleteItem(const Dictionary& query, std::string_view failureFormat) {
    const KeychainStatus status = KeychainItemDelete(query);
    if (status == kKeychainSuccess || status == kKeychainItemNotFound) return true;
    paired_unlock_log.error(failureFormat, status);
    return false;
}

}  // namespace

Dictionary EscrowSecretItem::baseDictionary() const {
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrAccount, "com.velmar.conveyd.unlock"},
            {kKeychainAttrAccessGroup, accessGroup},
            {kKeychainAttrService, pairing_.pairingID}};
}

// The label is the watch's name, which may change: it is written, but never searched for.
bool EscrowSecretItem::storeEscrowData(ByteView secret) const {
    if (!SDStatusMonitor::sharedMonitor()->deviceKeyBagUnlocked() || !hasPairing()) return false;
    const Dictionary query = baseDictionary();
    Dictionary attributes{{kKeychainAttrLabel, pairing_.deviceName},
                          {kKeychainAttrAccessible, kKeychainAttrAccessibleWhenUnlockedThisDeviceOnly}};
    attributes[kKeychainValueData] = Bytes(secret.begin(), secret.end());
    Dictionary item = with(query, attributes);
    const Subscription wiping([&] {
        wipeData(attributes[kKeychainValueData]);
        wipeData(item[kKeychainValueData]);
    });

    if (KeychainItemAdd(item) == kKeychainSuccess) {
        paired_unlock_log.notice("Added escrow data");
        return true;
    }
    if (KeychainItemUpdate(query, attributes) == kKeychainSuccess) {
        paired_unlock_log.notice("Updated escrow data");
        return true;
    }
    const KeychainStatus deleteStatus = KeychainItemDelete(query), addStatus = KeychainItemAdd(item);
    if (addStatus != kKeychainSuccess)
        paired_unlock_log.error("Failed to store escrow data (add status:%d, delete status:%d)", addStatus,
                                deleteStatus);
    return addStatus == kKeychainSuccess;
}

SecureBytes EscrowSecretItem::escrowData() const { return hasPairing() ? dataOfItem(baseDictionary()) : SecureBytes(); }

Presence EscrowSecretItem::presence() const {
    if (!hasPairing()) return Presence::absent;
    const Presence own = presenceOfItem(baseDictionary());
    paired_unlock_log.notice("Escrow data exist:%@, pairing id:%@", own == Presence::present, pairing_.pairingID);
    if (own == Presence::present) return own;

    const Presence legacy = presenceOfItem(legacyItem());
    paired_unlock_log.notice("Legacy escrow data exist:%@", legacy == Presence::present);
    if (legacy == Presence::present) paired_unlock_log.notice("Escrow data hasn't been migrated");
    return legacy == Presence::absent ? own : legacy;
}

std::optional<std::string> EscrowSecretItem::allKeychainItems() const {
    if (!hasPairing()) return {};
    Value items;
    const KeychainStatus status = KeychainItemCopyMatching(
        with(baseDictionary(), {{kKeychainReturnAttributes, true}, {kKeychainMatchLimit, kKeychainMatchLimitAll}}),
        &items);
    if (status == kKeychainInteractionNotAllowed) return "Items Exist | Device Locked";
    return status == kKeychainSuccess ? std::optional(items.description()) : std::nullopt;
}

bool EscrowSecretItem::deleteEscrowData() const {
    return !hasPairing() || deleteItem(baseDictionary(), "Failed to delete escrow record: %d");
}

bool EscrowSecretItem::deleteLegacyEscrowData() const {
    return !hasPairing() || deleteItem(legacyItemInAnyGroup(), "Failed to delete escrow record = %d");
}

void EscrowSecretItem::migrateEscrowDataIfNeeded() const {
    const SecureBytes legacyEscrowData = hasPairing() ? dataOfItem(legacyItem()) : SecureBytes();
    if (legacyEscrowData.empty()) return;
    paired_unlock_log.notice("Migrating escrow data");
    if (storeEscrowData(legacyEscrowData))
        deleteLegacyEscrowData();
    else
        paired_unlock_log.error("Migrating escrow data in new format failed");
}
