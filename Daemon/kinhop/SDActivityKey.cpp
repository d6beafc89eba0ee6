/*
 * Stores keys as dictionaries, makes this device's own, and seals or opens advertisements with
 * them. The counter beside the key bytes travels in each sealed advertisement and is taken from an
 * incoming one only once its tag matches. Sealing leaves the counter alone, so
 * prepareForNewEncryptionRequest must run between two different advertisements, or both would use
 * the same key and counter.
 */
#include "Daemon/kinhop/SDActivityKey.h"

#include "Daemon/status/Preferences.h"
#include "platform/crypto/Ciphers.h"
#include "platform/crypto/ShortCiphers.h"
#include "platform/queues/Device.h"
#include "vuvidir/Logs.h"

std::uint16_t SDActivityKey::counterIn(const Dictionary& dictionary) {
    // Keeps the low 16 bits: 65537 reads as 1. A missing counter reads as 0, which isValidKey
    // refuses.
    return static_cast<std::uint16_t>(dictionary.get(counterKey, std::int64_t{0}));
}

std::optional<SDActivityKey> SDActivityKey::fromDictRepresentation(const Dictionary& dictionary) {
    const Bytes* data = dictionary.find<Bytes>(keyDataKey);
    if (!data || data->size() != keySize) {
        kinhop_log.error("Failed to initialize key from data. Incorrect size %d", data ? data->size() : 0);
        return {};
    }
    return SDActivityKey{counterIn(dictionary), Uuid::parse(dictionary.get("keyIdentifier", "")),
                         dictionary.at("dateCreated").to<Date>(), secureCopy(*data)};
}

Dictionary SDActivityKey::dictRepresentation() const {
    Dictionary dictionary{{keyDataKey, Bytes(keyData.begin(), keyData.end())}, {counterKey, lastUsedCounter}};
    if (keyIdentifier) dictionary["keyIdentifier"] = keyIdentifier->text();
    if (dateCreated) dictionary["dateCreated"] = *dateCreated;
    return dictionary;
}

bool SDActivityKey::operator==(const SDActivityKey& other) const {
    // Counter, identifier and date play no part, and the time taken does not tell how many bytes
    // match.
    return ciphers::equalInConstantTime(keyData, other.keyData);
}

std::string SDActivityKey::describe(std::string_view className) const {
    return formatText("<%@: %p, keyIdentifier:%@, dateCreated:%@, lastUsedCounter:%hu>", className, this, keyIdentifier,
                      dateCreated, lastUsedCounter);
}

SDActivityEncryptionKey SDActivityEncryptionKey::newEncryptionKey() {
    Device& device = Device::current();
    const auto start = static_cast<std::uint16_t>(longValueForPreference("BluetoothAdvertiseEncryptionStartCount", 1));
    // A start of 0, or 65536 cut to 0, is raised to 1, since 0 means invalid.
    SDActivityEncryptionKey key{
        {std::max<std::uint16_t>(start, 1), device.random.uuid(), device.engine.wallTime(), SecureBytes(keySize)}};
    device.random.fill(key.keyData);
    return key;
}

SDActivityAdvertisement SDActivityEncryptionKey::encrypt(SDActivityAdvertisement plain) const {
    // Low byte first: 0x0A05 goes out as 05 0A.
    plain.counter = {static_cast<std::uint8_t>(lastUsedCounter), static_cast<std::uint8_t>(lastUsedCounter >> 8)};
    plain.tag = ciphers::sealWithShortTag(keyData, plain.counter, {&plain.flags, 1}, plain.block);
    return plain;
}

std::optional<SDActivityAdvertisement> SDActivityDecryptionKey::decrypt(SDActivityAdvertisement sealed) {
    // Must come before the counter is stored, so that a forged advertisement cannot move it.
    if (!ciphers::openWithShortTag(keyData, sealed.counter, {&sealed.flags, 1}, sealed.block, sealed.tag)) return {};
    lastUsedCounter = SDCounterFromActivityAdvertisement(sealed);
    return sealed;
}
