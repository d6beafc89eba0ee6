/*
 * Wraps the two services in client objects that survive a restart of the daemon. Each stores its
 * latest request before sending it, and the line's established handler sends the stored one again.
 * The handlers that the owner sets are read only when an event comes, so they can be assigned
 * after construction.
 */
#include "vuvidir/kinhop/SFActivityClients.h"

namespace {

// Calls the handler that the owner has set by then, if any.
template <class... Arguments>
auto callingIfSet(const std::function<void(Arguments...)>& handler) {
    // Holds a reference to the owner's member, which must outlive the line; it does, as the line
    // is declared last and so destroyed first.
    return [&handler](Arguments... arguments) {
        // The copy keeps the function alive if it destroys its owner while running.
        if (const auto copy = handler) copy(arguments...);
    };
}

}  // namespace

SFActivityAdvertiser::SFActivityAdvertiser(std::shared_ptr<SFActivityAdvertiserClient> delegate,
                                           std::shared_ptr<Queue> queue)
    : line_(kSFActivityAdvertisingService, kondu::targetOf<SFActivityAdvertiserClient>(std::move(delegate)),
            std::move(queue),
            {.established =
                 [this] {
                     // The repeat carries no completion, since the caller's went with the first
                     // call. Without a payload there is nothing to restore.
                     if (payload_) service()->advertiseAdvertisementPayload(payload_, options_, {});
                 },
             .ended = callingIfSet(errorHandler)}) {}

void SFActivityAdvertiser::advertiseAdvertisementPayload(std::optional<Bytes> payload,
                                                         std::optional<Dictionary> options,
                                                         kondu::Reply<Error> completion) {
    payload_ = std::move(payload);
    options_ = std::move(options);
    service()->advertiseAdvertisementPayload(payload_, options_, std::move(completion));
}

SFActivityScanner::SFActivityScanner(std::shared_ptr<SFKinvaleScannerClient> delegate, std::shared_ptr<Queue> queue)
    : line_(kSFActivityScanningService, kondu::targetOf<SFKinvaleScannerClient>(std::move(delegate)), std::move(queue),
            {.established =
                 [this] {
                     if (types_) scanForTypes(*types_);
                 },
             .interrupted = callingIfSet(interruptionHandler),
             .ended = callingIfSet(errorHandler)}) {}

void SFActivityScanner::scanForTypes(std::uint64_t types) {
    types_ = types;
    // Before the handshake is done the types are only stored, and the established handler sends
    // them. A stored 0 is sent too, as the test there is for a value, not for a bit.
    if (line_.isEstablished()) line_.remote<SFKinvaleScannerProtocol>()->scanForTypes(types);
}

void SFActivityScanner::activityPayloadFromDevice(const SFPeerDevice& device, Bytes advertisementPayload,
                                                  std::optional<std::string> command, std::int64_t timeoutSeconds,
                                                  kondu::Reply<std::optional<Bytes>, Error> completion) {
    line_.remote<SFKinvaleScannerProtocol>()->activityPayloadFromDeviceUniqueID(
        device.uniqueID, std::move(advertisementPayload), std::move(command), timeoutSeconds, std::move(completion));
}
