/*
 * Keeps the key of each peer paired by PIN as a keychain item under the peer's identifier, next to
 * its entry in the list of paired things. Reading needs both: without the entry, the key is not
 * even looked up.
 */
#include "vuvidir/nearby/StoredKeys.h"

#include <algorithm>

#include "platform/bluetooth/PairedThings.h"
#include "platform/keychain/KeychainItem.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace nearby {

namespace {

Dictionary keyItemOf(const Uuid& peer, const Dictionary& more = {}) {
    Dictionary item{{kKeychainClass, kKeychainClassGenericPassword},
                    {kKeychainAttrService, "com.velmar.sharing.PINPairing"},
                    {kKeychainAttrAccount, peer.text()}};
    item.merge(more);
    return item;
}

}  // namespace

std::optional<SecureBytes> storedKeyOf(Device& device, const Uuid& peer) {
    if (!bluetooth::PairedThings(device).find(peer)) return {};
    Value data;
    KeychainItems(device).copyMatching(keyItemOf(peer, {{kKeychainReturnData, true}}), &data);
    const Bytes* key = data.as<Bytes>();
    // An item that is absent or not exactly 32 bytes long counts as no key.
    return key && key->size() == sessionKeySize ? std::optional(secureCopy(*key)) : std::nullopt;
}

Result<void> storePairing(Device& device, const Uuid& peer, std::string_view name, ByteView key) {
    KeychainItems keychain(device);
    const KeychainStatus status = keychain.transaction([&] {
        // The result of the removal is ignored, since a first pairing has nothing to remove.
        keychain.remove(keyItemOf(peer));
        return keychain.add(
            keyItemOf(peer, {{kKeychainAttrAccessible, kKeychainAttrAccessibleAfterFirstUnlockThisDeviceOnly},
                             {kKeychainValueData, Bytes(key.begin(), key.end())}}));
    });
    // The key is stored before the entry. If adding the entry fails, storedKeyOf() still ignores
    // the key of a peer that isn't listed.
    if (status != kKeychainSuccess) return statusError(status, std::string(KeychainStatusText(status)));

    const bluetooth::PairedThings things(device);
    // An entry that exists is changed rather than made anew, and keeps its old name if the new one
    // can't be encoded.
    bluetooth::PairedThing thing = things.find(peer).value_or(bluetooth::PairedThing{.identifier = peer});
    // It is shown wherever an advertised name is, so it must be as harmless as one.
    if (adField::encode({{adField::name, name}})) thing.name = name;
    return things.add(thing);
}

}  // namespace nearby
