#include "VelmarIDAgent/KeychainUpkeep.h"

#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/AccountMetrics.h"

namespace {

constexpr int keyVerificationOperation = 2;

Instant now() { return Device::current().engine.now(); }
std::int64_t millisecondsSince(Instant start) { return (now() - start) / 1ms; }

}  // namespace

Result<void> verifyKeysOf(const SFVelmarIDIdentity& identity) {
    const Instant start = now();
    const Error error = identity.verifyKeys().error();
    const std::int64_t duration = millisecondsSince(start);
    if (error) {
        account_log.info("Verify keys failed with err=%d", error.code);
        logUnexpectedEvent(UnexpectedEvent::keysDoNotMatch, identity.altQSID, error.code);
    }
    SFMetricsLog("com.velmar.sharing.OperationDuration",
                 {{"operation", keyVerificationOperation}, {"durationMs", duration}, {"success", error ? 0 : 1}});
    return error;
}

Result<void> countKeychainItems() {
    const Instant start = now();
    const auto certificates = Keychain().find(Keychain::Kind::certificate);
    const auto keys = Keychain().find(Keychain::Kind::privateKey);
    if (const Error error = certificates ? keys.error() : certificates.error()) {
        account_log.error("### SDVelmarIDCertificateAndKeyCounts failed with err=%d.", error.code);
        return error;
    }
    constexpr int publicKeys = 0;  // they are part of the private ones, and no items
    SFMetricsLog("com.velmar.sharing.VXAKeychainCount", {{"certCount", certificates->size()},
                                                         {"privKeyCount", keys->size()},
                                                         {"pubKeyCount", publicKeys},
                                                         {"latencyMs", millisecondsSince(start)}});
    account_log.info("Certs: %d, private keys: %d, public keys: %d", certificates->size(), keys->size(), publicKeys);
    return {};
}

Result<void> removeAllAccountItemsFromKeychain() {
    if (const Error error = Keychain().removeAll(Keychain::Kind::certificate).error()) {
        account_log.error("### SFVelmarIDRemoveAllCertificatesFromKeychain failed with err=%d", error.code);
        return error;
    }
    const Error error = Keychain().removeAll(Keychain::Kind::privateKey).error();
    if (error) account_log.error("### SFVelmarIDRemoveAllKeysFromKeychain failed with err=%d", error.code);
    return error;
}
