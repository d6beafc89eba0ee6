#include "Daemon/kinhop/SDActivityAdvertiser.h"

#include <unistd.h>

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/SDActivityPayloadManager.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"

using namespace kinhop;

namespace {

constexpr std::string_view advertiserName = "SDActivityAdvertiser";

std::string optionsText(const std::optional<Dictionary>& options) {
    return options ? SFCompactStringFromCollection(*options) : "(null)";
}

}  // namespace

std::shared_ptr<SDActivityAdvertiser> SDActivityAdvertiser::sharedAdvertiser() {
    return Program::current().find<SDActivityAdvertiser>();
}

SDActivityAdvertiser::SDActivityAdvertiser(std::shared_ptr<SDActivityEncryptionManager> keys)
    : SDActivityController(std::move(keys)),
      goodbyeTimerInterval_(static_cast<double>(longValueForPreference("BluetoothAdvertiseGoodByeDuration", 2))),
      goodbyeTimer_(SFMainQueue(), [this] { goodbyeTimeoutFired(); }),
      assertion_("Kinhop", kinhop_log) {
    observe(kStatusResetStateRequested, [this] { stop(); });
    observe(kStatusSystemWillSleep, [this] {
        kinhop_log.notice("Stopping for user %d on sleep", getuid());
        stop();
    });
    // Later, since a reset also stops the advertiser, and should not make it draw a new key first.
    keys_->keysDeleted = lifetime_.guard([this] {
        if (std::exchange(rawAdvertisementData_, {})) SFMainQueue()->async(lifetime_.guard([this] { restart(); }));
    });
}

std::shared_ptr<kondu::Target> SDActivityAdvertiser::exportedInterface() {
    return exportAs<SFActivityAdvertiserProtocol>(this);
}

const kondu::Interface& SDActivityAdvertiser::remoteObjectInterface() const {
    return kondu::interfaceOf<SFActivityAdvertiserClient>();
}

void SDActivityAdvertiser::connectionEstablished(const ConnectionRef&) {
    kinhop_log.debug("Advertising client arrived");
}

void SDActivityAdvertiser::connectionInvalidated(const ConnectionRef&) {
    kinhop_log.debug("Advertising client went away");
    if (activeConnections().empty()) stop();
}

void SDActivityAdvertiser::tellClients(std::function<void(SFActivityAdvertiserClient&)> call) {
    enumerateRemoteObjectProxiesUsingBlock<SFActivityAdvertiserClient>(
        [call = std::move(call)](SFActivityAdvertiserClient& client, bool&) { call(client); });
}

void SDActivityAdvertiser::activityPayloadForAdvertisementPayload(Bytes advertisementPayload,
                                                                  std::optional<std::string> command,
                                                                  std::optional<SFPeerDevice> requestedBy,
                                                                  PayloadHandler handler) {
    if (!isAllowed()) return handler({}, {}, notAllowedError());
    tellClients([=](SFActivityAdvertiserClient& client) {
        client.activityPayloadForAdvertisementPayload(advertisementPayload, command, requestedBy, handler);
    });
}

void SDActivityAdvertiser::didSendPayloadForActivityIdentifier(std::optional<Uuid> activity,
                                                               std::optional<SFPeerDevice> toDevice, Error error) {
    tellClients([=](SFActivityAdvertiserClient& client) {
        client.didSendPayloadForActivityIdentifier(activity, toDevice, error);
    });
}

void SDActivityAdvertiser::activityServiceDevicesChanged(const Devices& devices) {
    std::vector<SFPeerDevice> peers;
    for (const QDNDevice& device : devices) peers.push_back(peerWithKeyState(device));
    tellClients([peers](SFActivityAdvertiserClient& client) { client.pairedDevicesChanged(peers); });
}

void SDActivityAdvertiser::loginIDWithOptions(std::optional<Dictionary>,
                                              kondu::Reply<std::optional<std::string>, Error> handler) {
    handler(velmarID(), {});
}

void SDActivityAdvertiser::peerForUUID(std::string bluetoothID,
                                       kondu::Reply<std::optional<SFPeerDevice>, Error> handler) {
    const auto device = qdnDeviceFromBTIdentifier(bluetoothID);
    handler(device ? std::optional(peerWithKeyState(*device)) : std::nullopt, {});
}

void SDActivityAdvertiser::pairedSFPeerDevicesWithOptions(std::optional<Dictionary>,
                                                          kondu::Reply<std::vector<SFPeerDevice>, Error> handler) {
    std::vector<SFPeerDevice> peers;
    for (const Uuid& identifier : allPeerBTIdentifiers())
        if (const auto device = qdnDeviceFromBTIdentifier(identifier.text()))
            peers.push_back(peerWithKeyState(*device));
    handler(std::move(peers), {});
}

void SDActivityAdvertiser::advertiseAdvertisementPayload(std::optional<Bytes> payload,
                                                         std::optional<Dictionary> options,
                                                         kondu::Reply<Error> handler) {
    kinhop_log.notice("Request to advertise %@ with options %@", SFAdvertismentDescriptionFromPayloadData(payload),
                      optionsText(options));
    if (payload == currentAdvertisementPayload_ && options == currentAdvertisementOptions_) {
        kinhop_log.notice("Advertisement contents does not differ from current, continuing previous advertising");
        return handler({});
    }
    invalidateGoodbyeTimer();
    advertisingEnabled_ = true;
    currentAdvertisementPayload_ = std::move(payload);
    currentAdvertisementOptions_ = std::move(options);
    if (!updateAdvertiser() && isAllowed() && monitor_->alwaysSendPayload() && currentAdvertisementPayload_)
        pushInsteadOfAdvertising();
    handler({});
}

bool SDActivityAdvertiser::updateAdvertiser() {
    advertisementData_ = SDActivityAdvertisement::createAdvertisingInformation(currentAdvertisementPayload_,
                                                                               currentAdvertisementOptions_);
    rawAdvertisementData_.reset();
    return restart();
}

void SDActivityAdvertiser::pushInsteadOfAdvertising() {
    const auto push = [plain = advertisementData_.data(), named = *currentAdvertisementPayload_](
                          std::optional<Uuid> activity, const std::optional<Bytes>& payload, const Error&) {
        if (const auto manager = SDActivityPayloadManager::sharedPayloadManager())
            manager->sendActivityPayloadWithAdvertisementData(plain, named, activity, payload);
    };
    activityPayloadForAdvertisementPayload(*currentAdvertisementPayload_, {}, {}, push);
}

bool SDActivityAdvertiser::restart() {
    dispatchQueue()->assertCurrent();
    const bool hasUser = monitor_->currentConsoleUser(), mayStart = shouldStart();
    if (advertisingEnabled_ && hasUser && kinvale_.state() == QDNKinvaleStatePoweredOn && mayStart) {
        goOnAir();
        return true;
    }

    if (!currentAdvertisementPayload_ && goodbyeTimer_.armed()) {
        kinhop_log.notice("Goodbye packet advertising interrupted");
        invalidateGoodbyeTimer();
    }
    kinhop_log.notice(
        "%{public}@ advertising: advertisingEnabled %{public}@, currentConsoleUser %{public}@, state %{public}s, "
        "shouldStart %{public}@",
        isAdvertising_ ? "Stopped" : "Skipping request for", yesOrNo(advertisingEnabled_), yesOrNo(hasUser),
        stateName(), yesOrNo(mayStart));
    if (std::exchange(askedToAdvertise_, false)) kinvale_.stopAdvertisingOfType(QDNKinvaleTypeActivity);
    assertion_.release();
    return false;
}

void SDActivityAdvertiser::goOnAir() {
    if (!rawAdvertisementData_) rawAdvertisementData_ = encryptedAdvertisingInformation();
    if (!currentAdvertisementPayload_) startGoodbyeTimer();
    kinhop_log.notice("Started advertising %@ as %@ with options %@",
                      SFAdvertismentDescriptionFromPayloadData(currentAdvertisementPayload_),
                      SFHexStringForData(*rawAdvertisementData_), optionsText(currentAdvertisementOptions_));
    if (assertion_.powerAssertionID() != 0)
        kinhop_log.error("Trying to grab power assertion while we already have one");
    else
        assertion_.take("Grabbing power assertion to keep advertising until told to stop");
    askedToAdvertise_ = true;
    kinvale_.startAdvertisingOfType(QDNKinvaleTypeActivity, *rawAdvertisementData_);
}

Bytes SDActivityAdvertiser::encryptedAdvertisingInformation() {
    const SDActivityAdvertisement sealed = keys_->encrypt(advertisementData_);
    kinhop_log.debug("Encrypted (sharing flags + advertisementPayload): %@ => %@, counter %u",
                     SFHexStringForData(advertisementData_.block), SFHexStringForData(sealed.block),
                     SDCounterFromActivityAdvertisement(sealed));
    return sealed.data();
}

void SDActivityAdvertiser::stop() {
    advertisingEnabled_ = false;
    invalidateGoodbyeTimer();
    restart();
    currentAdvertisementPayload_.reset();
    currentAdvertisementOptions_.reset();
}

void SDActivityAdvertiser::startGoodbyeTimer() {
    invalidateGoodbyeTimer();
    kinhop_log.debug("%{public}@ startGoodbyeTimer with time interval %.2f", advertiserName, goodbyeTimerInterval_);
    goodbyeTimer_.arm(fromSeconds(goodbyeTimerInterval_));
}

void SDActivityAdvertiser::invalidateGoodbyeTimer() {
    if (!goodbyeTimer_.armed()) return;
    kinhop_log.debug("%{public}@ invalidateGoodbyeTimer", advertiserName);
    goodbyeTimer_.cancel();
}

void SDActivityAdvertiser::goodbyeTimeoutFired() {
    if (currentAdvertisementPayload_) return;
    kinhop_log.debug("%{public}@ goodbyeTimeoutFired", advertiserName);
    stop();
}

void SDActivityAdvertiser::kinvaleDidUpdateState(QDNKinvale&) {
    logStateOfKinvale(logLevel::debug);
    if (kinvale_.state() == QDNKinvaleStatePoweredOn) restart();
}

void SDActivityAdvertiser::didStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType type) {
    if (type == QDNKinvaleTypeActivity) isAdvertising_ = true;
    kinhop_log.debug("QDNKinvale didStartAdvertisingOfType: %{public}s", typeName(type));
}

void SDActivityAdvertiser::didStopAdvertisingOfType(QDNKinvale&, QDNKinvaleType type) {
    if (type == QDNKinvaleTypeActivity) isAdvertising_ = false;
    kinhop_log.debug("QDNKinvale didStopAdvertisingOfType: %{public}s", typeName(type));
}

void SDActivityAdvertiser::didFailToStartAdvertisingOfType(QDNKinvale&, QDNKinvaleType type, const Error& error) {
    if (type == QDNKinvaleTypeActivity) isAdvertising_ = false;
    kinhop_log.error("Did fail to start advertising for %{public}s (%@)", typeName(type), error);
}

std::string SDActivityAdvertiser::state() const {
    return formatText(
        "%@\n"
        "-------------\n"
        "Version Byte: %u\n"
        "Goodbye Timer Interval: %.2f\n"
        "Advertising Enabled: %@\n"
        "Should Start: %@\n"
        "Is Advertising: %@\n"
        "Has Power Assertion:%@\n"
        "Current Advertisement Payload: %@\n"
        "Current Advertisement Options: %@\n",
        advertiserName, versionByte_, goodbyeTimerInterval_, yesOrNo(advertisingEnabled_), yesOrNo(shouldStart()),
        yesOrNo(isAdvertising_), yesOrNo(assertion_.powerAssertionID() != 0),
        SFAdvertismentDescriptionFromPayloadData(currentAdvertisementPayload_),
        optionsText(currentAdvertisementOptions_));
}
