#include "Daemon/auto-unlock-keys/UnlockKeychain.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockUtilities.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keychain/Loopkeep.h"
#include "vuvidir/Logs.h"

namespace unlockKeychain {
namespace {

constexpr int escrowSecretKeyType = 1;

Dictionary with(Dictionary dictionary, const Dictionary& more) {
    dictionary.merge(more);
    return dictionary;
}

// The queries

Dictionary baseDictionary(std::string_view account) {
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrAccessGroup, "com.velmar.kinvale.unlock"},
            {kKeychainAttrAccount, account}};
}

Dictionary baseSyncedDictionary(LTKView view) {
    return with(
        baseDictionary("com.velmar.kinvale.auto-unlock.sync"),
        {{kKeychainAttrSyncViewHint, view == LTKView::legacy ? kLoopkeepViewKinvaleUnlock : facts::autoUnlockView}});
}

Dictionary syncedDictionaryForDevice(const DeviceID& deviceID, LTKView view) {
    return with(
        baseSyncedDictionary(view),
        {{kKeychainAttrService, deviceID}, {kKeychainAttrIsInvisible, true}, {kKeychainAttrSynchronizable, true}});
}

Dictionary baseLocalKeysDictionary() { return baseDictionary("com.velmar.kinvale.auto-unlock.localkeys"); }

Dictionary baseLocalKeysDictionaryForDevice(const DeviceID& deviceID) {
    return with(baseLocalKeysDictionary(), {{kKeychainAttrService, deviceID}});
}

Dictionary escrowSecretDictionaryForDevice(const DeviceID& deviceID) {
    return with(baseLocalKeysDictionaryForDevice(deviceID), {{kKeychainAttrKeyType, escrowSecretKeyType}});
}

Dictionary baseRangingDictionary() {
    return with(baseDictionary("com.velmar.kinvale.auto-unlock.rangingkeys"), {{kKeychainAttrNoLegacy, true}});
}

Dictionary baseRangingDictionaryForDevice(const DeviceID& deviceID) {
    return with(baseRangingDictionary(), {{kKeychainAttrService, deviceID}});
}

// Reading

void wipeBytes(Bytes& bytes) {
    if (!bytes.empty()) wipe(bytes.data(), bytes.size());
}

SecureBytes takeSecret(Bytes& bytes) {
    const SecureBytes secret = secureCopy(bytes);
    wipeBytes(bytes);
    return secret;
}

Read<Value> find(const Dictionary& query, std::string_view failureFormat) {
    Value found;
    const KeychainStatus status = KeychainItemCopyMatching(query, &found);
    if (status == kKeychainSuccess) return std::make_optional(std::move(found));
    if (status == kKeychainItemNotFound) return std::optional<Value>();
    auto_unlock_log.error(failureFormat, status);
    return statusError(status);
}

Read<SecureBytes> keychainDataForQuery(const Dictionary& query) {
    std::optional<Value> found = TRY(find(with(query, {{kKeychainReturnData, true}}), "Query status: %d"));
    Bytes* data = found ? found->as<Bytes>() : nullptr;
    return data ? std::optional(takeSecret(*data)) : std::nullopt;
}

// Of one item a dictionary, of all an array of them; empty when there is none.
Result<Value> attributesFor(const Dictionary& query) {
    return TRY(find(with(query, {{kKeychainReturnAttributes, true}}), "Query for attributtes status: %d"))
        .value_or(Value());
}

std::optional<Date> dateOf(const Dictionary& query, std::string_view attribute) {
    const auto attributes = attributesFor(query).valueOr({}).to<Dictionary>();
    return attributes ? attributes->at(attribute).to<Date>() : std::nullopt;
}

Result<std::vector<Dictionary>> allItems(const Dictionary& query) {
    const Value found = TRY(attributesFor(with(query, {{kKeychainAttrSynchronizable, kKeychainAttrSynchronizableAny},
                                                       {kKeychainMatchLimit, kKeychainMatchLimitAll}})));
    std::vector<Dictionary> items;
    for (const Value& item : found.to<Array>().value_or(Array()))
        if (const auto* attributes = item.as<Dictionary>(); attributes && attributes->contains(kKeychainAttrService))
            items.push_back(*attributes);
    return items;
}

// Writing

// The attributes to write, with a value that is wiped when they go.
struct Content {
    Content(Bytes value, Dictionary attributes) : changes(std::move(attributes)) {
        changes[kKeychainValueData] = std::move(value);
    }
    ~Content() { wipeBytes(*changes[kKeychainValueData].as<Bytes>()); }

    Dictionary changes;
};

KeychainStatus addItem(KeychainItems& items, const Dictionary& identity, const Content& content) {
    Dictionary attributes = with(identity, content.changes);
    const KeychainStatus status = items.add(attributes);
    wipeBytes(*attributes[kKeychainValueData].as<Bytes>());
    return status;
}

// The old item goes only if the new one can take its place.
KeychainStatus replaceItem(KeychainItems& items, const Dictionary& old, const Dictionary& identity,
                           const Content& content) {
    KeychainStatus deleted = kKeychainSuccess;
    const KeychainStatus added = items.transaction([&] {
        deleted = items.remove(old);
        return addItem(items, identity, content);
    });
    if (added) auto_unlock_log.error("Failed to store keychain item (add status:%d, delete status:%d)", added, deleted);
    return added;
}

KeychainStatus storeKeychainItem(KeychainItems& items, const Dictionary& identity, const Content& content) {
    std::string_view done = "Added keychain item";
    KeychainStatus status = addItem(items, identity, content);
    if (status && status != kKeychainInteractionNotAllowed) {
        done = "Updated keychain item";
        status = items.update(identity, content.changes);
    }
    if (status && status != kKeychainInteractionNotAllowed) return replaceItem(items, identity, identity, content);
    auto_unlock_log.notice(status ? "Not storing keychain item while locked" : done);
    return status;
}

bool storeKeychainItem(const Dictionary& identity, const Content& content) {
    KeychainItems items;
    return storeKeychainItem(items, identity, content) == kKeychainSuccess;
}

KeychainStatus deleteItems(const Dictionary& query, std::string_view failureFormat) {
    const KeychainStatus status = KeychainItemDelete(query);
    if (status && status != kKeychainItemNotFound) auto_unlock_log.error(failureFormat, status, query);
    return status;
}

// Wipes the secret when it goes.
struct EscrowRecord {
    ~EscrowRecord() { wipeBytes(info.secret.slot.data); }

    SDAutoUnlockEscrowSecretInfo info;
};

Content escrowContent(ByteView secret, const std::optional<std::string>& pairingID) {
    EscrowRecord record;
    record.info.secret.slot = {.present = true, .data = Bytes(secret.begin(), secret.end())};
    record.info.pairingID = pairingID;
    return {record.info.data(), {{kKeychainAttrAccessible, kKeychainAttrAccessibleWhenUnlockedThisDeviceOnly}}};
}

bool readEscrowRecord(ByteView data, EscrowRecord& record) {
    proto::Reader reader(data);
    return record.info.readFrom(reader);
}

std::optional<SecureBytes> migrateEscrowSecret(const DeviceID& deviceID) {
    const Dictionary anyForm = baseLocalKeysDictionaryForDevice(deviceID);
    const std::optional<SecureBytes> secret = keychainDataForQuery(anyForm).valueOr({});
    auto_unlock_log.notice(secret ? "Migrating escrow secret" : "No secret");
    if (KeychainItems items; secret)
        replaceItem(items, anyForm, escrowSecretDictionaryForDevice(deviceID), escrowContent(*secret, std::nullopt));
    return secret;
}

}  // namespace

SDAutoUnlockLTKInfo newLTKInfo(const Bytes& ltk, const std::optional<Bytes>& ltkID) {
    SDAutoUnlockLTKInfo info;
    info.version = ltkInfoVersion;
    info.ltk = ltk;
    info.ltkID = ltkID;
    return info;
}

bool storeLongTermKey(const SDAutoUnlockLTKInfo& info, const DeviceID& deviceID, std::string_view name,
                      std::span<const LTKView> views) {
    const Content content(info.data(), {{kKeychainAttrAccessible, kKeychainAttrAccessibleAfterFirstUnlock},
                                        {kKeychainAttrLabel, formatText("%@: %@", "Auto Unlock", name)}});
    KeychainItems items;
    const auto storeInEach = [&] {
        for (const LTKView view : views) {
            const Dictionary identity = syncedDictionaryForDevice(deviceID, view);
            auto_unlock_log.notice("Store LTK (exists: %{public}@, device ID: %@, attributes: %@)",
                                   flagText(info.ltk.has()), deviceID, identity);
            if (const KeychainStatus failure = storeKeychainItem(items, identity, content)) return failure;
        }
        return kKeychainSuccess;
    };
    return items.transaction(storeInEach) == kKeychainSuccess;
}

Read<SDAutoUnlockLTKInfo> ltkInfoForDeviceID(const DeviceID& deviceID, LTKView view) {
    const auto data = TRY(keychainDataForQuery(syncedDictionaryForDevice(deviceID, view)));
    const auto info = proto::decodeOrEmpty<SDAutoUnlockLTKInfo>(data.value_or(SecureBytes()));
    return info.ltk.value().empty() ? std::nullopt : std::optional(info);
}

std::optional<Bytes> longTermKeyForDevice(const DeviceID& deviceID, LTKView view) {
    const auto info = ltkInfoForDeviceID(deviceID, view).valueOr({});
    return info ? info->ltk.get() : std::nullopt;
}

std::optional<Uuid> longTermKeyIDForDeviceID(const DeviceID& deviceID) {
    const auto info = ltkInfoForDeviceID(deviceID).valueOr({});
    return info ? envelope::uuidIn(info->ltkID) : std::nullopt;
}

std::optional<Date> modificationDataForDeviceID(const DeviceID& deviceID, LTKView view) {
    return dateOf(syncedDictionaryForDevice(deviceID, view), kKeychainAttrModificationDate);
}

Result<std::set<DeviceID>> keychainDevices(LTKView view, const std::optional<DeviceID>& except) {
    const std::vector<Dictionary> items = TRY(allItems(baseSyncedDictionary(view)));
    std::set<DeviceID> devices;
    for (const Dictionary& item : items) devices.insert(item.get(kKeychainAttrService, ""));
    if (except) devices.erase(*except);
    return devices;
}

void deleteRemoteLongTermKeyForDeviceID(const DeviceID& deviceID, LTKView view, Tombstone tombstone) {
    Dictionary query = syncedDictionaryForDevice(deviceID, view);
    if (tombstone == Tombstone::no) query[kKeychainUseTombstones] = false;
    deleteItems(query, "Failed to delete remote LTK (status: %d, query: %@)");
}

bool storeEscrowSecret(ByteView secret, const std::string& pairingID, const DeviceID& deviceID) {
    return storeKeychainItem(escrowSecretDictionaryForDevice(deviceID), escrowContent(secret, pairingID));
}

std::optional<SecureBytes> escrowSecretForDevice(const DeviceID& deviceID) {
    const auto data = keychainDataForQuery(escrowSecretDictionaryForDevice(deviceID));
    if (!data) return std::nullopt;
    if (!*data) return migrateEscrowSecret(deviceID);

    EscrowRecord record;
    if (!readEscrowRecord(**data, record) || !record.info.secret.has()) {
        auto_unlock_log.error("Unable to get secret from info (has secret %{public}@",
                              flagText(record.info.secret.has()));
        return std::nullopt;
    }
    auto_unlock_log.notice("Using new secret");
    return secureCopy(record.info.secret.slot.data);
}

std::optional<std::string> keyPairingIDForDeviceID(const DeviceID& deviceID) {
    const auto data = keychainDataForQuery(escrowSecretDictionaryForDevice(deviceID)).valueOr({});
    EscrowRecord record;
    return data && readEscrowRecord(*data, record) ? record.info.pairingID.get() : std::nullopt;
}

bool escrowSecretExistsForDevice(const DeviceID& deviceID) {
    const KeychainStatus status = KeychainItemCopyMatching(
        with(baseLocalKeysDictionaryForDevice(deviceID), {{kKeychainReturnPersistentRef, true}}));
    if (status == kKeychainSuccess || status == kKeychainInteractionNotAllowed) return true;
    if (status != kKeychainItemNotFound) auto_unlock_log.error("Received unexpected KeychainItem error = %d", status);
    return false;
}

std::optional<Date> escrowSecretCreationDateForDeviceID(const DeviceID& deviceID) {
    return dateOf(baseLocalKeysDictionaryForDevice(deviceID), kKeychainAttrCreationDate);
}

bool deleteEscrowSecretForDeviceID(const DeviceID& deviceID) {
    const KeychainStatus status =
        deleteItems(baseLocalKeysDictionaryForDevice(deviceID), "Failed to delete escrow secret: %d");
    if (!status) auto_unlock_log.notice("Deleted escrow secret for device %@", deviceID);
    return !status || status == kKeychainItemNotFound;
}

void deleteAllEscrowSecrets() {
    if (!deleteItems(baseLocalKeysDictionary(), "Failed to delete all escrow secrets: %d"))
        auto_unlock_log.notice("Deleted all escrow secrets");
}

bool storeRangingKey(ByteView key, const DeviceID& deviceID) {
    const Dictionary identity = baseRangingDictionaryForDevice(deviceID);
    auto_unlock_log.notice("Storing Session Key (deviceID: %@, attributes: %@)", deviceID, identity);
    const Content content(
        Bytes(key.begin(), key.end()),
        {{kKeychainAttrIsInvisible, true}, {kKeychainAttrAccessible, kKeychainAttrAccessibleAfterFirstUnlock}});
    return !key.empty() && storeKeychainItem(identity, content);
}

std::optional<SecureBytes> rangingKeyForDeviceID(const DeviceID& deviceID) {
    const auto key = keychainDataForQuery(baseRangingDictionaryForDevice(deviceID)).valueOr({});
    return key && !key->empty() ? key : std::nullopt;
}

bool deleteRangingKeyForDeviceID(const DeviceID& deviceID) {
    const bool deleted = !deleteItems(baseRangingDictionaryForDevice(deviceID), "Failed to delete ranging key: %d");
    if (deleted) auto_unlock_log.notice("Deleting session key (device ID: %@)", deviceID);
    return deleted;
}

bool deleteAllRangingKeys() {
    auto_unlock_log.notice("Deleting all ranging keys");
    const bool deleted = !deleteItems(baseRangingDictionary(), "Failed to delete all ranging keys: %d");
    if (deleted) auto_unlock_log.notice("Deleted all ranging keys");
    return deleted;
}

std::vector<DeviceID> devicesWithVisibleRangingKeys() {
    std::vector<DeviceID> devices;
    for (const Dictionary& item : allItems(baseRangingDictionary()).valueOr({}))
        if (!item.contains(kKeychainAttrIsInvisible)) devices.push_back(item.get(kKeychainAttrService, ""));
    return devices;
}

}  // namespace unlockKeychain
