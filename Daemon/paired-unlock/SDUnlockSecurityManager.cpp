#include "Daemon/paired-unlock/SDUnlockSecurityManager.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "keystore-client/KeyBags.h"

namespace {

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
    return SDVKXGenerateLocalLTK(static_cast<int>(keyClass), paired_unlock_log).value_or(Bytes());
}

Bytes SDUnlockSecurityManager::signRemoteKey(ByteView remoteKey, ByteView localKey, KeyClass localKeyClass,
                                             KeyClass remoteKeyClass) const {
    if (localKey.empty()) {
        paired_unlock_log.error("No local key to sign remote key");
        return {};
    }
    return SDVKXSignRemoteLTK(remoteKey, static_cast<int>(remoteKeyClass), localKey, static_cast<int>(localKeyClass),
                              paired_unlock_log)
        .value_or(Bytes());
}

VKXSession SDUnlockSecurityManager::escrowCreationSessionAsOriginator(Role role) {
    return authSessionWithFlags(sessionFlags(vkx::session::createEscrow, role));
}

VKXSession SDUnlockSecurityManager::unlockSessionAsOriginator(Role role, UsingEscrow usingEscrow,
                                                              ByteView escrowSecret) {
    const auto kind = usingEscrow == UsingEscrow::yes ? vkx::session::unlockWithSecret : vkx::session::unlockWithToken;
    return authSessionWithFlags(sessionFlags(kind, role), escrowSecret);
}

VKXSession SDUnlockSecurityManager::stashBagSessionAsOriginator(Role role, ByteView escrowSecret) {
    return authSessionWithFlags(sessionFlags(vkx::session::stash, role), escrowSecret);
}

VKXSession SDUnlockSecurityManager::authSessionWithFlags(std::uint32_t flags, ByteView escrowSecret) {
    const Bytes local = keys.localLongTermKey(), remote = keys.remoteLongTermKey();
    if (local.empty() || remote.empty()) {
        paired_unlock_log.error("No long term keys to create session (local key = %@, remote key = %@)", !local.empty(),
                                !remote.empty());
        return {};
    }
    paired_unlock_log.notice("Creating auth session with flags = %d", flags);
    VKXSession session({local, remote}, flags, escrowSecret, paired_unlock_log);
    switch (const vkx::Status status = session.status()) {
        case vkx::status::success: break;
        case vkx::status::notReady:
        case vkx::status::recordUnavailable:
            paired_unlock_log.notice("Escrow record exists, but not available (status = %d)", status);
            break;
        case vkx::status::notFound: paired_unlock_log.notice("Escrow record not found status = %d", status); break;
        case vkx::status::notPrivileged: paired_unlock_log.error("Not privileged to use VKX interface"); break;
        default:
            paired_unlock_log.error(
                "Failed to setup session: (status = %x, flags = %d,\n localKey = %@,\n remoteKey = %@)", status, flags,
                toHex(local), toHex(remote));
    }
    return session;
}

bool SDUnlockSecurityManager::resetEscrowRecord() {
    if (const Presence presence = keys.presence(); presence != Presence::present) {
        paired_unlock_log.notice("No long term keys to find escrow record");
        return presence == Presence::absent;
    }
    paired_unlock_log.notice("Resetting Escrow Record");
    return SDVKXDisablePairing({keys.localLongTermKey(), keys.remoteLongTermKey()}, paired_unlock_log);
}
