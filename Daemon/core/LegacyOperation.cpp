#include "Daemon/core/LegacyOperation.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "platform/values/Archive.h"
#include "vuvidir/LegacyMessages.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Names.h"
#include "vuvidir/Queues.h"

namespace {

bool changesSettings(std::string_view key) {
    return key == kSFOperationDiscoverableModeKey || key == kSFOperationHeldDiscoverableModeKey ||
           key == kSFOperationLegacyModeEnabledKey || key == kSFOperationWirelessEnabledKey ||
           key == kSFOperationBluetoothEnabledKey;
}

// Some apps may send what others may not, such as passwords.
bool mayActFor(const kondu::Peer& client, const Value& bundleID) {
    return bundleID.isNull() || bundleID == SDBundleIdentifierForConnection(client) ||
           client.hasEntitlement(kSFEntitlementFlicketSendAs);
}

bool holdsImage(std::string_view key) { return key == kSFOperationFileIconKey || key == kSFOperationSmallFileIconKey; }

}  // namespace

std::shared_ptr<LegacyOperation> LegacyOperation::make(LegacyPeer client,
                                                       std::shared_ptr<SDNetworkOperation> operation) {
    operation->connection = client.identity;
    const auto context = std::make_shared<LegacyOperation>(std::move(client), operation);
    operation->delegate = context;
    return context;
}

LegacyOperation::LegacyOperation(LegacyPeer client, std::shared_ptr<SDNetworkOperation> operation)
    : client_(std::move(client)), operation_(std::move(operation)) {}

void LegacyOperation::handle(std::string_view function, const Dictionary& message) {
    if (function == legacy::resume)
        operation_->resume();
    else if (function == legacy::setProperty)
        setProperty(message);
    else
        daemon_log.error("handleOperationMessage unknown function %@", function);
}

void LegacyOperation::reportError(posix::Code code) {
    client_.send(
        legacy::eventMessage(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(posixError(code))}}));
}

void LegacyOperation::invalidate() {
    while (!announced_.empty()) dropAnnounced(announced_.begin()->first);
    operation_->invalidate();
}

void LegacyOperation::setProperty(const Dictionary& message) {
    const auto* key = message.find<std::string>(legacy::nameKey);
    if (!key) return daemon_log.error("kSharingOperationSetProperty name is NULL");
    if (changesSettings(*key) && !client_.identity.hasEntitlement(kSFEntitlementFlicketSettings))
        return daemon_log.error("%{public}@ is not entitled to set the Flicket discoverable mode",
                                SDBundleIdentifierForConnection(client_.identity));

    Value value = legacy::fromMessageValue(*key, message.at(legacy::valueKey));
    if (*key == kSFOperationBundleIDKey && !mayActFor(client_.identity, value))
        return daemon_log.error("%{public}@ is not entitled to send as another app",
                                SDBundleIdentifierForConnection(client_.identity));
    if (holdsImage(*key) && !value.isNull() && !value.as<Bytes>()) {
        daemon_log.error("kSharingOperationResume imageData is invalid");
        value = {};
    }
    operation_->setProperty(std::move(value), *key);
}

void LegacyOperation::networkOperation(SDNetworkOperation& operation, SFOperationEvent event,
                                       const Dictionary& results) {
    daemon_log.write(event == kSFOperationEventProgress ? logLevel::debug : logLevel::info,
                     "SFOperationCallBack (<%p>{kind = %{public}@}, event = %{public}@, results = %p)",
                     {&operation, operation.kind, SFOperationEventToString(event), &results});
    if (&operation != operation_.get()) {
        if (SFOperationEventIsTerminal(event)) dropAnnounced(operation.objectKey);
        return;
    }
    if (operation.kind == kSFOperationKindController && !client_.identity.hasEntitlement(kSFEntitlementFlicketSettings))
        return daemon_log.error("%{public}@ is not entitled to get the Flicket discoverable mode",
                                SDBundleIdentifierForConnection(client_.identity));

    Dictionary forClient = results;
    if (event == kSFOperationEventNewOperation)
        if (auto name = announceReceiver(results)) forClient[legacy::operationKey] = std::move(*name);
    client_.send(legacy::eventMessage(event, forClient));
}

std::optional<std::string> LegacyOperation::announceReceiver(const Dictionary& results) {
    const auto receiver = SDNetworkOperation::receiverForNewConnection(results);
    if (!receiver) return std::nullopt;
    receiver->setProperty(SDBundleIdentifierForConnection(client_.identity), kSFOperationBundleIDKey);
    receiver->delegate = weak_from_this();

    const std::string name = receiver->objectKey;
    auto expiry = std::make_unique<Timer>(SFMainQueue(), [this, name] { dropAnnounced(name); });
    expiry->arm(claimLimit);
    announced_[name] = {receiver, std::move(expiry)};
    receiver->resume();
    return name;
}

std::shared_ptr<SDNetworkOperation> LegacyOperation::takeAnnounced(const std::string& name) {
    const auto entry = announced_.extract(name);
    return entry ? entry.mapped().receiver : nullptr;
}

void LegacyOperation::dropAnnounced(std::string name) {
    if (const auto receiver = takeAnnounced(name)) receiver->invalidate();
}
