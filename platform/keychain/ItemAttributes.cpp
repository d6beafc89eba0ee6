/*
 * Checks the dictionaries that callers pass and derives from an item's attributes what the store
 * has to know. keyRules drives both: Request::parse looks up each given key there, brings its
 * value into the stored form and sorts it by role, and identityOf walks the same table for the
 * keys that tell items apart. Attributes have to go through withDefaults before identityOf, since
 * a missing flag and a false one give different digests.
 */
#include "platform/keychain/ItemAttributes.h"

#include <algorithm>

#include "platform/crypto/Digest.h"
#include "platform/keychain/SyncRecords.h"
#include "platform/values/Binary.h"

namespace keychain {
namespace {

enum class ValueKind { text, flag, number, date, bytes };
// A query may match on the keptByKeychain dates, while a write has them checked and then dropped.
// Keys under other steer the call or carry data and never become attributes.
enum class KeyRole { identity, attribute, keptByKeychain, other };

struct KeyRule {
    std::string_view key;
    KeyRole role;
    ValueKind kind;
    std::initializer_list<std::string_view> choices = {};  // none: any
};

// clang-format off
const KeyRule keyRules[] = {
    {kKeychainClass, KeyRole::identity, ValueKind::text, {kKeychainClassGenericPassword, kKeychainClassKey}},
    {kKeychainAttrAccessGroup, KeyRole::identity, ValueKind::text},
    {kKeychainAttrService, KeyRole::identity, ValueKind::text},
    {kKeychainAttrAccount, KeyRole::identity, ValueKind::text},
    {kKeychainAttrSynchronizable, KeyRole::identity, ValueKind::flag},
    {kKeychainAttrSyncViewHint, KeyRole::identity, ValueKind::text},
    {kKeychainAttrKeyType, KeyRole::identity, ValueKind::number},
    {kKeychainAttrLabel, KeyRole::attribute, ValueKind::text},
    {kKeychainAttrDescription, KeyRole::attribute, ValueKind::text},
    {kKeychainAttrAccessible, KeyRole::attribute, ValueKind::text,
     {kKeychainAttrAccessibleAfterFirstUnlock, kKeychainAttrAccessibleAfterFirstUnlockThisDeviceOnly,
      kKeychainAttrAccessibleWhenUnlocked, kKeychainAttrAccessibleWhenUnlockedThisDeviceOnly}},
    {kKeychainAttrIsInvisible, KeyRole::attribute, ValueKind::flag},
    {kKeychainAttrEndDate, KeyRole::attribute, ValueKind::date},
    {kKeychainAttrCreationDate, KeyRole::keptByKeychain, ValueKind::date},
    {kKeychainAttrModificationDate, KeyRole::keptByKeychain, ValueKind::date},
    {kKeychainAttrNoLegacy, KeyRole::other, ValueKind::flag},
    {kKeychainValueData, KeyRole::other, ValueKind::bytes},
    {kKeychainValuePersistentRef, KeyRole::other, ValueKind::bytes},
    {kKeychainReturnData, KeyRole::other, ValueKind::flag},
    {kKeychainReturnAttributes, KeyRole::other, ValueKind::flag},
    {kKeychainReturnPersistentRef, KeyRole::other, ValueKind::flag},
    {kKeychainMatchLimit, KeyRole::other, ValueKind::text, {kKeychainMatchLimitOne, kKeychainMatchLimitAll}},
    {kKeychainUseTombstones, KeyRole::other, ValueKind::flag},
};
// clang-format on

// In the one form in which it is stored and compared; null when it does not fit the rule.
Value normalised(const KeyRule& rule, const Value& value) {
    const auto keptIf = [&](bool fits) { return fits ? value : Value(); };
    switch (rule.kind) {
        case ValueKind::text: {
            const auto* text = value.as<std::string>();
            return keptIf(text && (std::empty(rule.choices) || std::ranges::count(rule.choices, *text)));
        }
        case ValueKind::flag: return keptIf(value.as<bool>());
        case ValueKind::date: return keptIf(value.as<Date>());
        case ValueKind::bytes: return keptIf(value.as<Bytes>());
        case ValueKind::number: break;
    }
    // Only numbers get here. Storing the converted integer gives equal numbers one form, and so
    // one digest.
    const auto number = value.to<std::int64_t>();
    return number ? Value(*number) : Value();
}

// An empty text is as good as none.
Value comparable(const Value& value) { return value == Value("") ? Value() : value; }

bool isSynchronizable(const Dictionary& item) { return item.get(kKeychainAttrSynchronizable, false); }

}  // namespace

Result<Request> Request::parse(const Dictionary& given, Use use) {
    const bool isQuery = use == Use::query;
    Request request{
        .data = given.at(kKeychainValueData).to<Bytes>(),
        .reference = given.at(kKeychainValuePersistentRef).to<Bytes>(),
        .returnsData = given.get(kKeychainReturnData, false),
        .returnsAttributes = given.get(kKeychainReturnAttributes, false),
        .returnsReference = given.get(kKeychainReturnPersistentRef, false),
        .takesAll = given.get(kKeychainMatchLimit, "") == kKeychainMatchLimitAll,
        .usesTombstones = given.get(kKeychainUseTombstones, true),
    };
    for (const auto& [key, value] : given) {
        // This value asks for synced and other items alike, so it leaves no attribute to match. It
        // is let through before the check, and only in a query.
        if (isQuery && key == kKeychainAttrSynchronizable && value == Value(kKeychainAttrSynchronizableAny)) continue;
        const auto rule = std::ranges::find(keyRules, key, &KeyRule::key);
        Value checked = rule == std::end(keyRules) ? Value() : normalised(*rule, value);
        // An unknown key fails just as a bad value does, so a misspelt one does not go unnoticed.
        // From here on rule points into the table.
        if (checked.isNull()) return statusError(kKeychainBadQuery, key);
        if (rule->role != KeyRole::other && (isQuery || rule->role != KeyRole::keptByKeychain))
            request.attributes[key] = std::move(checked);
    }
    // A query that does not mention syncing sees only items that are not synced. The test looks at
    // given, because the value for both kinds leaves nothing in attributes. A reference already
    // points at its item, whichever kind that is.
    if (isQuery && !request.reference && !given.contains(kKeychainAttrSynchronizable))
        request.attributes[kKeychainAttrSynchronizable] = false;
    return request;
}

bool Request::matches(const Dictionary& item) const {
    // A missing value and an empty text are equal here: a query with service "" finds an item that
    // has no service. Attributes that the query does not name play no part.
    return std::ranges::all_of(
        attributes, [&](const Entry& named) { return comparable(item.at(named.key)) == comparable(named.value); });
}

Dictionary withDefaults(Dictionary item) {
    if (!item.contains(kKeychainAttrAccessible))
        item[kKeychainAttrAccessible] = kKeychainAttrAccessibleAfterFirstUnlock;
    // The flag is written out even when false, because the false that parse adds to a query would
    // not match a missing one.
    if (!isSynchronizable(item))
        item[kKeychainAttrSynchronizable] = false;
    else if (item.get(kKeychainAttrSyncViewHint, "").empty())
        item[kKeychainAttrSyncViewHint] = kKeychainDefaultView;
    return item;
}

// Values go in by the order of keyRules, with null for a missing one, so position tells service
// "x" from account "x". Reordering the identity rules or adding one would change the digests under
// which items are already stored.
Bytes identityOf(const Dictionary& item) {
    Array identity;
    for (const KeyRule& rule : keyRules)
        if (rule.role == KeyRole::identity) identity.push_back(comparable(item.at(rule.key)));
    return sha256(binary::encode(identity));
}

// Takes both the flag and an accessibility that is not of the ThisDeviceOnly kind; a
// synchronizable item of that kind stays here.
bool travels(const Dictionary& item) {
    const std::string accessible = item.get(kKeychainAttrAccessible, "");
    return isSynchronizable(item) &&
           (accessible == kKeychainAttrAccessibleAfterFirstUnlock || accessible == kKeychainAttrAccessibleWhenUnlocked);
}

bool needsUnlockedBag(const Dictionary& item) {
    const std::string accessible = item.get(kKeychainAttrAccessible, "");
    return accessible == kKeychainAttrAccessibleWhenUnlocked ||
           accessible == kKeychainAttrAccessibleWhenUnlockedThisDeviceOnly;
}

// Items that do not travel have no bound here. For the others the encoded attributes count too:
// 300 bytes of them and 200 of data make 500. Exactly syncedItemSizeMax still fits.
bool fitsBounds(const Dictionary& item, ByteView data) {
    return !travels(item) || binary::extentOf(item).size + data.size() <= syncedItemSizeMax;
}

Date modificationDateOf(const Dictionary& item) { return item.get(kKeychainAttrModificationDate, Date()); }

}  // namespace keychain
