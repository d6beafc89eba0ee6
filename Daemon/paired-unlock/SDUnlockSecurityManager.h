#pragma once

#include "Daemon/auto-unlock-keys/VKXSession.h"
#include "Daemon/paired-unlock/EscrowSecretItem.h"
#include "Daemon/paired-unlock/LongTermKeyFile.h"

// The key material of one pairing, on either side, and the key-store sessions that are opened with it. One of no
// pairing yields nothing: no key, no secret, no session. Lives on the main queue.
class SDUnlockSecurityManager {
public:
    enum class KeyClass { keySide = 1, lockSide = 3 };
    enum class Role { originator, responder };
    enum class UsingEscrow { no, yes };

    explicit SDUnlockSecurityManager(const UnlockPairing& pairing = {})
        : pairing(pairing), keys(pairing), secret(pairing) {}

    // Takes over what earlier versions kept for the whole device. For the active pairing only.
    void migrateIfNeeded();

    std::uint32_t lockState() const;  // 0 when the key store cannot tell

    // Neither stores its result; an empty one is none.
    Bytes generateLocalLongTermKey(KeyClass keyClass) const;
    Bytes signRemoteKey(ByteView remoteKey, ByteView localKey, KeyClass localKeyClass, KeyClass remoteKeyClass) const;

    VKXSession escrowCreationSessionAsOriginator(Role role);
    VKXSession unlockSessionAsOriginator(Role role, UsingEscrow usingEscrow, ByteView escrowSecret = {});
    VKXSession stashBagSessionAsOriginator(Role role, ByteView escrowSecret = {});

    bool resetEscrowRecord();  // false: there may still be one

    const UnlockPairing pairing;
    LongTermKeyFile keys;
    const EscrowSecretItem secret;

private:
    VKXSession authSessionWithFlags(std::uint32_t flags, ByteView escrowSecret = {});
};
