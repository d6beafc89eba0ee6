/*
 * Carries key requests, payload requests, their replies and pushes between the user's devices.
 * Outgoing requests go through requests_, unless a payload pushed earlier already answers one, and
 * outgoing pushes go through replies_. Incoming requests are routed to replies_ and incoming
 * responses to requests_. An incoming push goes to the scanner, which calls back once it has
 * accepted the advertisement, and only then is the payload cached. Send results for both halves
 * arrive in one delegate call and are offered to replies_ first.
 */
#include "Daemon/kinhop/SDActivityPayloadManager.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/SDActivityScanner.h"
#include "Daemon/status/Preferences.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

using namespace kinhop;

namespace {

// Key requests do not outlive the process: whatever an earlier run stored is dropped when the
// manager is built. A failed removal is only logged and does not stop the start.
void clearPersistedKeyRequests() {
    constexpr std::string_view key = "EncryptionKeyRequests";
    const Defaults defaults(daemonDefaultsDomain);
    if (defaults.value(key).isNull()) return;
    if (const Error error = defaults.remove(key).error())
        kinhop_log.error("Stored key requests cannot be removed: %@", error);
}

// Fits a three-argument member function to the service's five-argument action by dropping the
// service and the third argument. The action keeps a reference to the owner, so the owner must
// stay at its address for as long as the service may call it.
template <class Owner>
QDNService::ProtobufAction actionOf(Owner& owner, void (Owner::*handle)(const QDNProtobuf&, const std::string&,
                                                                        const QDNMessageContext&)) {
    return [&owner, handle](const QDNProtobuf& protobuf, QDNService&, const auto&, const std::string& fromID,
                            const QDNMessageContext& context) { (owner.*handle)(protobuf, fromID, context); };
}

}  // namespace

std::shared_ptr<SDActivityPayloadManager> SDActivityPayloadManager::sharedPayloadManager() {
    return Program::current().find<SDActivityPayloadManager>();
}

// The preference is read only on an internal build; on others the first operand already settles it
// as false. Both set-ups run in the body, when requests_ and replies_ exist, because the handlers
// they register refer to them.
SDActivityPayloadManager::SDActivityPayloadManager(std::shared_ptr<SDActivityEncryptionManager> keys,
                                                   std::shared_ptr<SDActivityAdvertiser> advertiser,
                                                   std::shared_ptr<SDActivityScanner> scanner)
    : restrictionsDisabled_(IsVelmarInternalBuild() && booleanValueForPreference("DisabledKeyRequestBudget", false)),
      keys_(std::move(keys)),
      advertiser_(std::move(advertiser)),
      scanner_(std::move(scanner)) {
    clearPersistedKeyRequests();
    setUpAffinor();
    setUpQDNServices();
}

// Runs at construction and again whenever the client is invalidated, so the preference is read
// anew each time.
void SDActivityPayloadManager::setUpAffinor() {
    auto& client = transports_.affinorDiscoveryClient;
    // The old client goes before the preference is checked, so switching the preference on leaves
    // no client behind after the next invalidation.
    client = nullptr;
    if (booleanValueForPreference("DisableKinvaleAffinorPayloads", false)) return;
    client = createAffinorClientWithDestinationDevice({});
    // Both handlers are in place before activation, so that no request can arrive without one.
    client->registerRequestID(keyRequestID, {},
                              std::bind_front(&ActivityReplies::handleEncryptionKeyRequestAffinor, &replies_));
    client->registerRequestID(payloadRequestID, {},
                              std::bind_front(&ActivityReplies::handlePayloadRequestAffinor, &replies_));
    client->setInvalidationHandler([this] { setUpAffinor(); });
    // A failed activation is only logged here. A new client is made by the invalidation handler
    // alone.
    client->activateWithCompletion([](const Error& error) {
        if (error) kinhop_log.error("Affinor activation failed %@", error);
    });
}

// Keys travel on one service, payloads and pushes on the other. In both, a request type leads to
// replies_ and a response type to requests_, so a reply ends up with the half that asked for it.
void SDActivityPayloadManager::setUpQDNServices() {
    QDNService &encryption = transports_.encryptionService, &activity = transports_.activityService;
    encryption.setProtobufActionForIncomingRequestsOfType(
        keyRequestType, actionOf(replies_, &ActivityReplies::handleEncryptionKeyRequestProtobuf));
    encryption.setProtobufActionForIncomingResponsesOfType(
        keyReplyType, actionOf(requests_, &ActivityRequests::handleEncryptionKeyReplyRequestProtobuf));
    // Delegate calls are asked for on the main queue, where the manager's state lives. It is used
    // without locks.
    encryption.addDelegate(*this, SFMainQueue());

    activity.setProtobufActionForIncomingRequestsOfType(
        payloadRequestType, actionOf(replies_, &ActivityReplies::handlePayloadRequestProtobuf));
    activity.setProtobufActionForIncomingResponsesOfType(
        payloadReplyType, actionOf(requests_, &ActivityRequests::handlePayloadReplyProtobuf));
    // A push comes in as a request because it answers nothing that this device sent. Its handler
    // sends no reply.
    activity.setProtobufActionForIncomingRequestsOfType(
        pushType, actionOf(*this, &SDActivityPayloadManager::handleNewAdvertisementWithpayloadRequestProtobuf));
    activity.addDelegate(*this, SFMainQueue());
}

void SDActivityPayloadManager::sendEncryptionKeyRequestToDeviceIdentifier(const std::string& device,
                                                                          std::optional<Uuid> previousKeyIdentifier,
                                                                          Completion completion) {
    requests_.requestKey(device, previousKeyIdentifier, std::move(completion));
}

// Looks through the pushed payloads first and asks the other device only when none fits. On a hit
// the completion runs before this method returns, so callers must be ready for that.
void SDActivityPayloadManager::sendActivityPayloadRequestToDeviceIdentifier(const std::string& device,
                                                                            Bytes advertisementPayload,
                                                                            std::optional<std::string> command,
                                                                            std::int64_t timeoutSeconds,
                                                                            Completion completion) {
    const std::string wanted = SFHexStringForData(advertisementPayload);
    kinhop_log.debug("%@ %@ %@ %d", device, wanted, command, timeoutSeconds);
    for (const CachedPayload& cached : cachedActivityPayloadsForDemo_) {
        // A request with a command passes over the cache, since a cached entry does not record any
        // command. Otherwise both the device and the advertisement's payload must match. The
        // newest entry comes first, so of two that match the later push wins.
        if (command || cached.deviceIdentifier != device || cached.advertisementPayload != advertisementPayload)
            continue;
        kinhop_log.notice("Found activity payload in cache for %@ from %@ of size %d", device, wanted,
                          cached.activityPayload.size());
        // The entry stays in the cache and can answer the same request again.
        return completion(cached.activityPayload, {});
    }
    requests_.requestPayload(device, std::move(advertisementPayload), std::move(command), timeoutSeconds,
                             std::move(completion));
}

void SDActivityPayloadManager::sendActivityPayloadWithAdvertisementData(Bytes advertisementData,
                                                                        const Bytes& advertisementPayload,
                                                                        std::optional<Uuid> activity,
                                                                        const std::optional<Bytes>& activityPayload) {
    replies_.push(std::move(advertisementData), advertisementPayload, activity, activityPayload);
}

void SDActivityPayloadManager::handleNewAdvertisementWithpayloadRequestProtobuf(const QDNProtobuf& push,
                                                                                const std::string& fromID,
                                                                                const QDNMessageContext&) {
    const auto device = transports_.activityService.deviceForFromID(fromID);
    // Data that cannot be read becomes an empty dictionary and ends at the check for an
    // advertisement below.
    const Dictionary message = requestFromProtobufData(push.data).value_or(Dictionary());
    if (!device)
        return kinhop_log.error("No QDN device found for identifier %@ (Devices: %@)", fromID,
                                uniqueIDsOf(transports_.activityService.devices()));
    const Bytes data = message.get(key::advertisementData, Bytes());
    if (data.empty()) return kinhop_log.error("Ignoring a push without an advertisement from %@", fromID);

    // Optional: a push without it still reaches the scanner, but puts nothing in the cache.
    const auto payload = message.at(key::activityPayload).to<Bytes>();
    // Holds copies of the device and the payload, because the scanner may call it only after a key
    // has been fetched, when this method has long returned.
    const auto accepted = [this, device, payload](const SFActivityAdvertisement& advertisement) {
        auto& cache = cachedActivityPayloadsForDemo_;
        if (payload && advertisement.advertisementPayload) {
            // Makes room before adding, so the cache never exceeds its limit. With d arriving at a
            // full cache of c, b, a, the oldest, a, is dropped and d, c, b remain.
            if (cache.size() == cachedPayloadsMax) cache.pop_back();
            cache.push_front({device->uniqueIDOverride, *advertisement.advertisementPayload, *payload});
        }
        kinhop_log.debug("from %@, is final:%{public}@, %@", device->name, yesOrNo(payload.has_value()), advertisement);
    };
    // Marked as a push, so the scanner does not start a lost-device timer for it.
    scanner_->handleNewAdvertisementDevice(*device, data, ReceivedVia::push, accepted);
}

void SDActivityPayloadManager::didSendWithSuccess(QDNService&, const Account&, const std::string& identifier,
                                                  bool success, const Error& error, const QDNMessageContext&) {
    const Uuid message = Uuid::parse(identifier).value_or(Uuid());
    // A failure that comes without an error is given one, since an empty error would pass for
    // success further on. With success set, the error is handed on as it came.
    const Error failure = success || error ? error : posixError(posix::badMessage, "Unknown Error");
    // The services do not say which half sent the message. The replies return whether it was
    // theirs, and the requests hear of it only if it was not.
    if (!replies_.messageWithIdentifierDidSend(message, failure))
        requests_.messageWithIdentifierDidSend(message, failure);
}

void SDActivityPayloadManager::incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf,
                                                         const std::string&, const QDNMessageContext& context) {
    // Only logged: the sender gets no answer.
    kinhop_log.error("Incoming unhandled protobuf, should never have been called!! protobuf:%@ context:%@", protobuf,
                     context);
}

void SDActivityPayloadManager::incomingMessage(QDNService&, const Account&, const Dictionary& message,
                                               const std::string&, const QDNMessageContext&) {
    kinhop_log.error("Incoming unhandled message, should never have been called!! message:%@", message);
}

std::string SDActivityPayloadManager::state() const {
    const QDNService &activity = transports_.activityService, &encryption = transports_.encryptionService;
    // The requests' own text is put in without a label or a line break after it, so it has to
    // bring both.
    return formatText(
        "SDActivityPayloadManager\n"
        "-------------\n"
        "Budget Restrictions Disabled: %@\n"
        "Activity Service: %@, devices: %@\n"
        "Encryption Service: %@, devices: %@\n"
        "Unique ID To Key Reply Date: %@\n"
        "%@"
        "Message Identifier To Reply Records: %@\n",
        yesOrNo(restrictionsDisabled_), activity.topic, uniqueIDsOf(activity.devices()), encryption.topic,
        uniqueIDsOf(encryption.devices()), replies_.keyReplyDates(), requests_.state(), replies_.replyRecords());
}
