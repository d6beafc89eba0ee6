#pragma once

#include <string_view>

// The keys and values of the dictionaries that the calls of KeychainItem.h take and answer.

// Attributes. These seven are an item's identity. Texts, where nothing else is said.
inline constexpr std::string_view kKeychainClass = "class";
inline constexpr std::string_view kKeychainAttrAccessGroup = "group";
inline constexpr std::string_view kKeychainAttrService = "service";
inline constexpr std::string_view kKeychainAttrAccount = "account";
inline constexpr std::string_view kKeychainAttrSynchronizable = "synchronizable";  // a boolean
inline constexpr std::string_view kKeychainAttrSyncViewHint = "view";
inline constexpr std::string_view kKeychainAttrKeyType = "keyType";  // a number

inline constexpr std::string_view kKeychainAttrLabel = "label";
inline constexpr std::string_view kKeychainAttrDescription = "description";
inline constexpr std::string_view kKeychainAttrAccessible = "accessible";
inline constexpr std::string_view kKeychainAttrIsInvisible = "invisible";  // a boolean
inline constexpr std::string_view kKeychainAttrEndDate = "endDate";        // a date; nothing ends by itself
inline constexpr std::string_view kKeychainAttrCreationDate = "created";   // the keychain sets these two
inline constexpr std::string_view kKeychainAttrModificationDate = "modified";
inline constexpr std::string_view kKeychainAttrNoLegacy = "noLegacy";  // ignored

inline constexpr std::string_view kKeychainValueData = "data";                // bytes; ignored in a query
inline constexpr std::string_view kKeychainValuePersistentRef = "reference";  // bytes; stands for one item

// Options: booleans, but for the limit.
inline constexpr std::string_view kKeychainReturnData = "returnData";
inline constexpr std::string_view kKeychainReturnAttributes = "returnAttributes";
inline constexpr std::string_view kKeychainReturnPersistentRef = "returnReference";
inline constexpr std::string_view kKeychainMatchLimit = "limit";
inline constexpr std::string_view kKeychainUseTombstones = "useTombstones";  // false: a deletion does not travel

inline constexpr std::string_view kKeychainClassGenericPassword = "password", kKeychainClassKey = "key";
inline constexpr std::string_view kKeychainMatchLimitOne = "one", kKeychainMatchLimitAll = "all";
inline constexpr std::string_view kKeychainAttrSynchronizableAny = "any";  // in a query
inline constexpr std::string_view kKeychainDefaultView = "Default";        // of a synced item without a hint

inline constexpr std::string_view kKeychainAttrAccessibleAfterFirstUnlock = "after-first-unlock";  // the default
inline constexpr std::string_view kKeychainAttrAccessibleAfterFirstUnlockThisDeviceOnly = "after-first-unlock-here";
inline constexpr std::string_view kKeychainAttrAccessibleWhenUnlocked = "when-unlocked";
inline constexpr std::string_view kKeychainAttrAccessibleWhenUnlockedThisDeviceOnly = "when-unlocked-here";

using KeychainStatus = int;
inline constexpr KeychainStatus kKeychainSuccess = 0;
inline constexpr KeychainStatus kKeychainItemNotFound = -41001;
inline constexpr KeychainStatus kKeychainInteractionNotAllowed = -41002;  // the key bag is locked
inline constexpr KeychainStatus kKeychainDuplicateItem = -41003;
inline constexpr KeychainStatus kKeychainBadQuery = -41004;  // an unknown key, a value of the wrong kind, too large
inline constexpr KeychainStatus kKeychainDiskFailure = -41005;
inline constexpr KeychainStatus kKeychainFull = -41006;  // too many synced items

// Notify names: items of other devices were applied; a change here is to be sent.
inline constexpr char kKeychainSyncedChangesName[] = "com.velmar.keychain.syncedChanges";
inline constexpr char kKeychainUnsentChangesName[] = "com.velmar.keychain.unsentChanges";
