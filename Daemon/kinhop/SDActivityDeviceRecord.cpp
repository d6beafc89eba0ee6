#include "Daemon/kinhop/SDActivityDeviceRecord.h"

#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/SDActivityPayloadManager.h"
#include "platform/queues/Device.h"

namespace {
constexpr Duration pauseAfterFailedRequest = 10s;
}

SDActivityDeviceRecord::Key SDActivityDeviceRecord::decryptionKey() {
    const Key key = keys_.decryptionKeyForDeviceIdentifier(qdnDevice.uniqueIDOverride);
    if (key && std::exchange(lastUsedKeyIdentifier_, key->keyIdentifier) != key->keyIdentifier) forgetAdvertisement();
    return key;
}

std::uint16_t SDActivityDeviceRecord::lastCounter() {
    const Key key = decryptionKey();
    if (lastOpenedCounter_) return *lastOpenedCounter_;
    return key ? key->lastUsedCounter - 1 : 0;
}

void SDActivityDeviceRecord::accept(const SDActivityAdvertisement& advertisement) {
    lastReceivedAdvertisementDate_ = Device::current().engine.wallTime();
    lastAdvertisementData_ = advertisement;
}

void SDActivityDeviceRecord::forgetAdvertisement() {
    lastAdvertisementData_.reset();
    lastOpenedCounter_.reset();
}

void SDActivityDeviceRecord::updateWithRawAdvertisementData(const Bytes& raw, ReceivedVia via, const Handler& handler) {
    const bool asksAgain = asksAgainAt_ && *asksAgainAt_ <= Device::current().engine.now();
    if (raw == lastRawAdvertisementData_ && !disableDuplicateFilterOnce && !asksAgain) return;
    if (via == ReceivedVia::scanning) return open(raw, Attempt::first, handler);
    lastRawAdvertisementData_ = raw;
    accept(SDActivityAdvertisementFromData(raw));
    handler(clientAdvertisement());
}

void SDActivityDeviceRecord::open(const Bytes& raw, Attempt attempt, const Handler& handler) {
    const std::string &sender = qdnDevice.uniqueIDOverride, rawText = SFHexStringForData(raw);
    const bool mayRepeat = std::exchange(disableDuplicateFilterOnce, false);
    lastRawAdvertisementData_ = raw;
    asksAgainAt_.reset();
    kinhop_log.debug(
        "Received a new rawAdvertisementData %@ from %@ (isReplay:%{public}@, disabledDuplicateFilter:%{public}@)",
        rawText, sender, kinhop::yesOrNo(attempt == Attempt::withNewKey), kinhop::yesOrNo(mayRepeat));

    const Key key = decryptionKey();
    if (!key) {
        kinhop_log.notice(
            "No current key to decrypt advertisement from %@ with rawAdvertisementData %@. Requesting key", sender,
            rawText);
        return requestKey(raw, key, handler);
    }
    const SDActivityAdvertisement sealed = SDActivityAdvertisementFromData(raw);
    const std::uint16_t counter = SDCounterFromActivityAdvertisement(sealed), last = lastCounter();
    if (counter < last || (counter == last && !mayRepeat)) {
        kinhop_log.notice(
            "New counter %d is not greater than previous %d from %@ with rawAdvertisementData %@. Requesting new key",
            counter, last, sender, rawText);
        return requestKey(raw, key, handler);
    }

    if (const auto opened = key->decrypt(sealed)) {
        accept(*opened);
        lastOpenedCounter_ = counter;
        kinhop_log.notice(
            "Successfully decrypted advertisement (sharing flags + advertisementPayload): %@ => %@, counter: %u",
            SFHexStringForData(sealed.block), SFHexStringForData(opened->data()), counter);
        handler(clientAdvertisement());
    } else if (attempt == Attempt::withNewKey) {
        kinhop_log.error(
            "Failed to decrypt advertisement with new key from %@ with rawAdvertisementData %@. Discarding "
            "advertisement",
            sender, rawText);
        handler(posixError(posix::badMessage, "Failed to decrypt advertisement"));
    } else {
        kinhop_log.error("Failed to decrypt advertisement from %@ with rawAdvertisementData %@. Requesting new key",
                         sender, rawText);
        requestKey(raw, key, handler);
    }
}

void SDActivityDeviceRecord::requestKey(const Bytes& raw, const Key& held, const Handler& handler) {
    const auto answered = [this, raw, held, handler](const std::optional<Bytes>& keyData, const Error& error) {
        const std::string& sender = qdnDevice.uniqueIDOverride;
        const Key key = keys_.newDecryptionKeyFromDataRepresentation(keyData);
        if (!key) asksAgainAt_ = Device::current().engine.now() + pauseAfterFailedRequest;
        if (!keyData) {
            kinhop_log.error("Failed to retrieve new key from %@", sender);
            return handler(error ? error : posixError(posix::badMessage, "The reply holds no key"));
        }
        if (!key) return;
        if (!held || *key != *held) {
            forgetAdvertisement();
            keys_.setDecryptionKey(key, sender);
            return open(raw, Attempt::withNewKey, handler);
        }

        const auto counter = SDCounterFromActivityAdvertisement(SDActivityAdvertisementFromData(raw));
        if (const auto last = lastCounter(); counter > last)
            kinhop_log.error(
                "Failed to decrypt advertisement from %@ with rawAdvertisementData %@. New key is same. Replay?",
                sender, SFHexStringForData(raw));
        else
            kinhop_log.error(
                "New counter %d is not greater than previous %d from %@ with rawAdvertisementData %@. New key is same. "
                "Replay!",
                counter, last, sender, SFHexStringForData(raw));
    };
    if (const auto manager = SDActivityPayloadManager::sharedPayloadManager())
        manager->sendEncryptionKeyRequestToDeviceIdentifier(
            qdnDevice.uniqueIDOverride, held ? held->keyIdentifier : std::nullopt, lifetime_.guard(answered));
}

SFActivityAdvertisement SDActivityDeviceRecord::clientAdvertisement() const {
    const SFPeerDevice device = SDQDNDeviceToPeerDevice(qdnDevice);
    if (!lastAdvertisementData_)
        return {
            .advertisementVersion = SDActivityAdvertisementFromData(lastRawAdvertisementData_.value_or(Bytes())).flags,
            .device = device};
    return {lastAdvertisementData_->flags, SDAdvertismentPayloadFromActivityAdvertisement(*lastAdvertisementData_),
            SDOptionsFromActivityAdvertisement(*lastAdvertisementData_, qdnDevice.isDefaultPairedDevice), device};
}

bool SDActivityDeviceRecord::isMeantForThisDevice() const {
    return qdnDevice.isDefaultPairedDevice ||
           !SFActivityOptionIsSet(clientAdvertisement().options, SFActivityOptionPairedDeviceOnlyKey);
}

std::string SDActivityDeviceRecord::description() const {
    const bool hasKey = keys_.decryptionKeyForDeviceIdentifier(qdnDevice.uniqueIDOverride) != nullptr;
    return formatText("<%@: %p, deviceUniqueID:%@, hasKey:%@, lastReceivedAdvertisementDate:%@>",
                      "SDActivityDeviceRecord", this, qdnDevice.uniqueIDOverride, kinhop::yesOrNo(hasKey),
                      lastReceivedAdvertisementDate_);
}
