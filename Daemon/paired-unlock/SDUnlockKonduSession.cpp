#include "Daemon/paired-unlock/SDUnlockKonduSession.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/paired-unlock/lock/SDUnlockLockManager.h"
#include "platform/kondu/Connection.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Logs.h"

SDUnlockKonduSession::SDUnlockKonduSession(ManagerSource ownManager, Task unlockSessionDidFinish)
    : ownManager_(ownManager), notifyDelegate_(std::move(unlockSessionDidFinish)) {}

void SDUnlockKonduSession::invalidate() {
    if (const auto autoUnlock = Program::current().find<AutoUnlockProvider>(); autoUnlock && clientProxy()) {
        autoUnlock->cancelEnablingAllDevices();
        autoUnlock->cancelAutoUnlock();
    }
    notifyDelegate_();
}

Error SDUnlockKonduSession::checkEntitlement(std::string_view errorDomain) {
    const auto connection = kondu::Connection::current();
    if (connection && connectionHasEntitlement(connection->peer(), kSFUnlockManagerEntitlement)) {
        auto_unlock_log.notice("Client bundle ID: %@", bundleID());
        return {};
    }
    paired_unlock_log.error("Client (%@-%d) does not have unlock manager entitlement = %{public}@", bundleID(),
                            connection ? connection->peer().process : 0, kSFUnlockManagerEntitlement);
    return {std::string(errorDomain), kSFUnlockErrorNotPermitted,
            "This process does not have permission to perform this action"};
}

Result<std::shared_ptr<AutoUnlockProvider>> SDUnlockKonduSession::autoUnlockIfEntitled(std::string_view errorDomain) {
    if (const Error refusal = checkEntitlement(errorDomain)) return refusal;
    if (auto autoUnlock = Program::current().find<AutoUnlockProvider>()) return autoUnlock;
    return SFStatusError(kSFStatusUnsupported);
}

const std::string& SDUnlockKonduSession::bundleID() {
    if (const auto connection = kondu::Connection::current(); connection && bundleID_.empty())
        bundleID_ = SDBundleIdentifierForConnection(connection->peer());
    return bundleID_;
}

template <class... Results>
kondu::Reply<Results...> SDUnlockKonduSession::finishing(kondu::Reply<Results...> reply) {
    if (!reply) return reply;
    return [reply, finish = notifyDelegate_](Results... results) {
        reply(std::move(results)...);
        finish();
    };
}

// Auto-unlock

void SDUnlockKonduSession::repairCloudPairing() {
    if (const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain)) (*autoUnlock)->repairCloudPairing();
}

void SDUnlockKonduSession::eligibleAutoUnlockDevicesWithCompletionHandler(DevicesReply reply) {
    reply = finishing(reply);
    const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain);
    if (!autoUnlock) return reply.fail(autoUnlock.error());
    (*autoUnlock)->eligibleDevicesRequestFromBundleID(bundleID(), reply);
}

void SDUnlockKonduSession::enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode,
                                                      Client clientProxy) {
    const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain);
    if (!autoUnlock) {
        if (clientProxy) clientProxy->failedToEnableDevice(device, autoUnlock.error());
        return notifyDelegate_();
    }
    {
        const std::lock_guard lock(mutex_);
        enableDeviceID_ = device.uniqueID;
        clientProxy_.swap(clientProxy);
    }
    auto_unlock_log.debug("Adding observer for enabling device");
    (*autoUnlock)->addObserver(shared_from_this());
    (*autoUnlock)->enableAutoUnlockWithDevice(std::move(device), std::move(passcode));
}

void SDUnlockKonduSession::cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) {
    if (const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain))
        (*autoUnlock)->cancelEnablingAutoUnlockForDevice(std::move(device));
}

void SDUnlockKonduSession::disableAutoUnlockForDevice(SFAutoUnlockDevice device, FlagReply reply) {
    reply = finishing(reply);
    const auto autoUnlock = autoUnlockIfEntitled(SFUnlockErrorDomian);  // clients expect this one here
    if (!autoUnlock) return reply.fail(autoUnlock.error());
    (*autoUnlock)->disableAutoUnlockForDevice(std::move(device), reply);
}

void SDUnlockKonduSession::attemptAutoUnlockWithClientProxy(Client clientProxy) {
    const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain);
    if (!autoUnlock) {
        if (clientProxy) clientProxy->failedUnlockWithError(autoUnlock.error());
        return notifyDelegate_();
    }
    {
        const std::lock_guard lock(mutex_);
        clientProxy_.swap(clientProxy);
    }
    (*autoUnlock)->addObserver(shared_from_this());
    (*autoUnlock)->attemptAutoUnlockForType(AutoUnlockProvider::clientAttemptType);
}

void SDUnlockKonduSession::cancelAutoUnlock() {
    if (const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain))
        (*autoUnlock)->cancelAutoUnlock();
    else
        auto_unlock_log.error("Cancel Auto Unlock: %{public}@", autoUnlock.error().text);
    notifyDelegate_();
}

void SDUnlockKonduSession::autoUnlockStateWithCompletionHandler(AutoUnlockStateReply reply) {
    const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain);
    autoUnlock ? (*autoUnlock)->autoUnlockStateWithCompletionHandler(reply) : reply.fail(autoUnlock.error());
    notifyDelegate_();
}

void SDUnlockKonduSession::authPromptInfoWithCompletionHandler(PromptInfoReply reply) {
    const auto autoUnlock = autoUnlockIfEntitled(SFAutoUnlockErrorDomain);
    autoUnlock ? (*autoUnlock)->authPromptInfoWithCompletionHandler(reply) : reply.fail(autoUnlock.error());
    notifyDelegate_();
}

// Paired unlock

void SDUnlockKonduSession::enableUnlockWithDevice(std::string device, bool fromKey, SecureBytes passcode,
                                                  FlagReply reply) {
    reply = finishing(reply);
    if (const Error refusal = checkEntitlement(SFUnlockErrorDomian)) return reply.fail(refusal);
    if (fromKey)
        return reply.fail(
            SFUnlockErrorWithCode(kSFUnlockErrorNotPermitted, "Enabling from the key side is not yet supported"));
    SDUnlockLockManager::sharedLockManager()->enableUnlockWithDevice(device, std::move(passcode), reply);
}

void SDUnlockKonduSession::disableUnlockWithDevice(std::string, FlagReply reply) {
    reply = finishing(reply);
    if (const Error refusal = checkEntitlement(SFUnlockErrorDomian)) return reply.fail(refusal);
    ownManager_()->disableUnlockWithDevice(reply);
}

void SDUnlockKonduSession::unlockEnabledWithDevice(std::string, FlagReply reply) {
    reply = finishing(reply);
    if (const Error refusal = checkEntitlement(SFUnlockErrorDomian)) return reply.fail(refusal);
    const auto manager = ownManager_();
    manager->queue->assertCurrent();
    reply(manager->unlockEnabled(), {});
}

void SDUnlockKonduSession::establishStashBagWithCompletionHandler(FlagReply reply) {
    reply = finishing(reply);
    if (const Error refusal = checkEntitlement(SFUnlockErrorDomian)) return reply.fail(refusal);
    ownManager_()->establishStashBagWithCompletionHandler(reply);
}

void SDUnlockKonduSession::unlockStateForDevice(std::string, StateReply reply) {
    reply = finishing(reply);
    if (const Error refusal = checkEntitlement(SFUnlockErrorDomian)) return reply.fail(refusal);
    ownManager_()->unlockStateForDevice(reply);
}

// What auto-unlock reports

void SDUnlockKonduSession::didReceiveKeyDeviceLocked(const SFAutoUnlockDevice& device) {
    if (const Client client = clientProxy()) client->keyDeviceLocked(device);
}

void SDUnlockKonduSession::didEnableWithDevice(const SFAutoUnlockDevice& device) {
    if (!isEnabling(device)) return;
    if (const Client client = clientProxy()) client->enabledDevice(device);
    stopObservingAndFinish();
}

void SDUnlockKonduSession::didFailToEnableDevice(const SFAutoUnlockDevice& device, const Error& error) {
    if (!isEnabling(device)) return;
    if (const Client client = clientProxy()) client->failedToEnableDevice(device, error);
    stopObservingAndFinish();
}

void SDUnlockKonduSession::didBeginAttemptWithDevice(const SFAutoUnlockDevice& device) {
    const Client client = clientProxy();
    auto_unlock_log.notice("Began: Calling client proxy %p", client.get());
    if (client) client->beganAttemptWithDevice(device);
}

void SDUnlockKonduSession::didCompleteUnlockWithDevice(const SFAutoUnlockDevice& device) {
    const Client client = clientProxy();
    auto_unlock_log.notice("Completed: Calling client proxy %p", client.get());
    if (client) client->completedUnlockWithDevice(device);
    stopObservingAndFinish();
}

void SDUnlockKonduSession::didFailUnlockWithResults(const Dictionary&, const Error& error, bool) {
    if (const Client client = clientProxy()) client->failedUnlockWithError(error);
    stopObservingAndFinish();
}

void SDUnlockKonduSession::stopObservingAndFinish() {
    if (const auto autoUnlock = Program::current().find<AutoUnlockProvider>())
        autoUnlock->removeObserver(shared_from_this());
    notifyDelegate_();
}

SFUnlockProtocol::Client SDUnlockKonduSession::clientProxy() const {
    const std::lock_guard lock(mutex_);
    return clientProxy_;
}

bool SDUnlockKonduSession::isEnabling(const SFAutoUnlockDevice& device) const {
    const std::lock_guard lock(mutex_);
    return enableDeviceID_ == device.uniqueID;
}
