#pragma once

#include "Daemon/paired-unlock/UnlockPairing.h"
#include "platform/crypto/SecureBytes.h"
#include "platform/values/Value.h"

// The keychain item in which a phone keeps the escrow secret of one watch, and the legacy item that stood for all
// watches. Without a pairing there is neither. For any queue.
class EscrowSecretItem {
public:
    explicit EscrowSecretItem(const UnlockPairing& pairing) : pairing_(pairing) {}

    bool storeEscrowData(ByteView secret) const;  // only while the key bag is unlocked
    SecureBytes escrowData() const;               // empty: none, or not readable now
    Presence presence() const;                    // the legacy item counts too
    bool checkForEscrowData() const { return presence() == Presence::present; }
    std::optional<std::string> allKeychainItems() const;  // attributes only

    // These answer whether the item is gone.
    bool deleteEscrowData() const;
    bool deleteLegacyEscrowData() const;

    void migrateEscrowDataIfNeeded() const;

private:
    Dictionary baseDictionary() const;
    bool hasPairing() const { return !pairing_.pairingID.empty(); }

    const UnlockPairing pairing_;
};
