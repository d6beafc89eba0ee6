#include "Daemon/paired-unlock/SDUnlockSecurityManager.h"

#include "Daemon/auto-unlock-keys/SDVKX.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "keystore-client/KeyBags.h"
#include "keystore-client/RemoteSessions.h"
#include "vuvidir/Logs.h"

namespace {

std::int32_t keyStoreClassOf(SDUnlockSecurityManager::KeyClass keyClass) {
    return keyClass == SDUnlockSecurityManager::KeyClass::keySide ? 9 : 11;
}

std::uint32_t sessionFlags(vkx::session::Kind kind, SDUnlockSecurityManager::Role role) {
    return kind | (role == SDUnlockSecurityManager::Role::originator ? vkx::session::originator : 0);
}

}  // namespace

void SDUnlockSecurityManager::migrateIfNeeded() {
    keys.migrateOldKeysIfNeeded();
    if (SDStatusMonitor::sharedMonitor()->deviceKeyBagUnlocked()) secret.migrateEscrowDataIfNeeded();
}

std::uint32_t SDUnlockSecurityManager::lockState() const {
    std::uint32_t state = 0;
    vkx_get_lock_state(vkx::deviceKeyBag, &state);
    return state;
}

Bytes SDUnlockSecurityManager::generateLocalLongTermKey(KeyClass keyClass) const {
    if (!pairing.isComplete()) return {};
    SecureBytes key;
    const vkx::Status failure = vkx_create_signing_key(vkx::deviceKeyBag, keyStoreClassOf(keyClass), &key);
    if (failure || key.empty()) {
        paired_unlock_log.error("Could not generate local key = %d, (output length = %d)", failure, key.size());
        return {};
    }
    paired_unlock_log.notice("Generated local key");
    return Bytes(key.begin(), key.end());
}

Bytes SDUnlockSecurityManager::signRemoteKey(ByteView remoteKey, ByteView localKey, KeyClass localKeyClass,
                                             KeyClass remoteKeyClass) const {
    if (localKey.empty()) {
        paired_unlock_log.error("No local key to sign remote key");
        return {};
    }
    SecureBytes key;
    const vkx::Status failure = vkx_sign_signing_key(vkx::deviceKeyBag, keyStoreClassOf(localKeyClass), localKey,
                                                     keyStoreClassOf(remoteKeyClass), remoteKey, &key);
    if (failure || key.empty()) {
        paired_unlock_log.error("Failed to signed remote key = %d, output length = %d", failure, key.size());
        return {};
    }
    paired_unlock_log.notice("signed remote key and received data");
    return Bytes(key.begin(), key.end());
}

UnlockAuthSession SDUnlockSecurityManager::escrowCreationSessionAsOriginator(Role role) {
    return authSessionWithFlags(sessionFlags(vkx::session::createEscrow, role));
}

UnlockAuthSession SDUnlockSecurityManager::unlockSessionAsOriginator(Role role, UsingEscrow usingEscrow,
                                                                     ByteView escrowSecret) {
    const auto kind = usingEscrow == UsingEscrow::yes ? vkx::session::unlockWithSecret : vkx::session::unlockWithToken;
    return authSessionWithFlags(sessionFlags(kind, role), escrowSecret);
}

UnlockAuthSession SDUnlockSecurityManager::stashBagSessionAsOriginator(Role role, ByteView escrowSecret) {
    return authSessionWithFlags(sessionFlags(vkx::session::stash, role), escrowSecret);
}

UnlockAuthSession SDUnlockSecurityManager::authSessionWithFlags(std::uint32_t flags, ByteView escrowSecret) {
    const Bytes local = keys.localLongTermKey(), remote = keys.remoteLongTermKey();
    if (local.empty() || remote.empty()) {
        paired_unlock_log.error("No long term keys to create session (local key = %@, remote key = %@)", !local.empty(),
                                !remote.empty());
        return {};
    }
    vkx::SessionHandle handle = UnlockAuthSession::none;
    const auto open = [&] {
        paired_unlock_log.notice("Creating auth session with flags = %d", flags);
        const vkx::Status status = vkx_remote_session(vkx::deviceKeyBag, flags, local, remote, escrowSecret, &handle);
        paired_unlock_log.notice("Auth session -- create (session id: %d)", handle);
        return status;
    };
    vkx::Status status = open();
    if (status == vkx::status::noMemory) {
        paired_unlock_log.error("Received no memory error when creating session, clearing and retrying");
        SDVKXResetAllSessions();
        status = open();
    }

    switch (status) {
        case vkx::status::success: return {handle, status};
        case vkx::status::notReady:
        case vkx::status::recordUnavailable:
            paired_unlock_log.notice("Escrow record exists, but not available (status = %d)", status);
            return {UnlockAuthSession::unavailable, status};
        case vkx::status::notFound: paired_unlock_log.notice("Escrow record not found status = %d", status); break;
        case vkx::status::notPrivileged: paired_unlock_log.error("Not privileged to use VKX interface"); break;
        default:
            paired_unlock_log.error(
                "Failed to setup session: (status = %x, flags = %d,\n localKey = %@,\n remoteKey = %@)", status, flags,
                toHex(local), toHex(remote));
    }
    return {UnlockAuthSession::none, status};
}

bool SDUnlockSecurityManager::resetEscrowRecord() {
    if (const Presence presence = keys.presence(); presence != Presence::present) {
        paired_unlock_log.notice("No long term keys to find escrow record");
        return presence == Presence::absent;
    }
    paired_unlock_log.notice("Resetting Escrow Record");
    const vkx::Status failure = vkx_remote_session(vkx::deviceKeyBag, vkx::session::resetEscrow,
                                                   keys.localLongTermKey(), keys.remoteLongTermKey(), {}, nullptr);
    if (failure) paired_unlock_log.error("Failed to reset escrow record");
    return !failure;
}
