#include "Daemon/kinhop/SDActivityEncryptionManager.h"

#include "Daemon/kinhop/KinhopKeychain.h"
#include "Daemon/kinhop/KinhopLog.h"
#include "Daemon/kinhop/KinhopMetrics.h"
#include "Daemon/status/StatusNames.h"
#include "platform/crypto/ShortCiphers.h"
#include "platform/keychain/KeychainKeys.h"
#include "platform/metrics/Metrics.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/queues/Program.h"
#include "platform/values/PropertyList.h"

using namespace kinhop;

namespace {

constexpr std::string_view encryptionManagerName = "SDActivityEncryptionManager";

// The counter is stored at 90, 190 and so on, and a start goes on well past whatever was used since.
constexpr int storeInterval = 100, storeLead = 10, bumpAtLoad = storeInterval + storeLead, bumpedCounterMax = 65534;

std::optional<Bytes> serialise(Dictionary key, bool isWrapped) {
    key[SDActivityKey::isWrappedKey] = isWrapped;
    Result<Bytes> data = plist::write(key);
    if (data) return *std::move(data);
    kinhop_log.error("Failed to serialize encryption key from %@ (%@)", key, data.error());
    return {};
}

bool saveUnwrapped(const SDActivityKey& key, const Dictionary& baseDict) {
    const std::optional<Bytes> data = serialise(key.dictRepresentation(), false);
    return data && keychain::saveKeyDataRepresentation(*data, baseDict);
}

bool supersedes(const SDActivityKey& received, const SDActivityKey& current) {
    return current.dateCreated < received.dateCreated ||
           (current.keyIdentifier == received.keyIdentifier && current.lastUsedCounter < received.lastUsedCounter);
}

}  // namespace

std::shared_ptr<SDActivityEncryptionManager> SDActivityEncryptionManager::sharedEncryptionManager() {
    return Program::current().find<SDActivityEncryptionManager>();
}

SDActivityEncryptionManager::SDActivityEncryptionManager()
    : resetRequests_(NotificationCenter::current()->observe(
          kStatusResetStateRequested, [this](const Notification&) { deleteAllEncryptionAndDecryptionKeys(); })) {}

const SDActivityEncryptionKey& SDActivityEncryptionManager::encryptionKey() {
    if (!encryptionKey_) loadEncryptionKey();
    if (!encryptionKey_) generateNewEncryptionKey();
    return *encryptionKey_;
}

void SDActivityEncryptionManager::loadEncryptionKey() {
    const std::optional<Bytes> data =
        keychain::loadKeyDataRepresentationWithBaseDict(keychain::baseDictEncryptionKey());
    if (!data) return;
    const Result<Dictionary> stored = plist::readDictionary(*data);
    if (!stored) return kinhop_log.error("Failed to deserialize encryption key from keychain (%@)", stored.error());
    const std::uint16_t counter = SDActivityKey::counterIn(*stored);
    if (counter + bumpAtLoad > bumpedCounterMax)
        return kinhop_log.notice(
            "Did not load advertising encryption key from keychain as the bumped last used counter exceeds max value");

    std::optional<SDActivityKey> key = SDActivityKey::fromDictRepresentation(*stored);
    if (!key) return;
    key->lastUsedCounter += bumpAtLoad;
    if (!saveUnwrapped(*key, keychain::baseDictEncryptionKey()))
        return kinhop_log.error("The counter of the stored key cannot be saved, going on with a new key");
    encryptionKey_ = SDActivityEncryptionKey{*std::move(key)};
    encryptionKeyIsStored_ = true;
    kinhop_log.notice(
        "%{public}@: Loaded advertising encryption key and bumped last used counter from %d by %d, then persisted key "
        "to keychain %@",
        encryptionManagerName, counter, bumpAtLoad, encryptionKey_);
}

void SDActivityEncryptionManager::generateNewEncryptionKey() {
    encryptionKey_ = SDActivityEncryptionKey::newEncryptionKey();
    encryptionKeyIsStored_ = saveUnwrapped(*encryptionKey_, keychain::baseDictEncryptionKey());
    if (encryptionKeyIsStored_)
        kinhop_log.notice("Generated new advertising encryption key %@, and saved to keychain", encryptionKey_);
    else
        kinhop_log.error("Generated new advertising encryption key %@, which is only in memory", encryptionKey_);
}

// A key that lies in the keychain with an old counter must not get further than the next start would.
void SDActivityEncryptionManager::persistCounter() {
    if (saveUnwrapped(*encryptionKey_, keychain::baseDictEncryptionKey())) {
        encryptionKeyIsStored_ = true;
        kinhop_log.notice("%{public}@: Persisted last used counter and key to keychain %@", encryptionManagerName,
                          encryptionKey_);
    } else if (encryptionKeyIsStored_) {
        kinhop_log.error("The counter of the stored key cannot be saved, going on with a new key");
        generateNewEncryptionKey();
    }
}

SDActivityAdvertisement SDActivityEncryptionManager::encrypt(const SDActivityAdvertisement& plain) {
    encryptionKey();
    encryptionKey_->prepareForNewEncryptionRequest();
    if (!encryptionKey_->isValidKey()) {
        kinhop_log.error("%{public}@: Encryption key invalid %@", encryptionManagerName, encryptionKey_);
        generateNewEncryptionKey();
    }
    if ((encryptionKey_->lastUsedCounter + storeLead) % storeInterval == 0) persistCounter();
    return encryptionKey_->encrypt(plain);
}

std::optional<Bytes> SDActivityEncryptionManager::dataRepresentationForCurrentEncryptionKey() {
    Dictionary key = encryptionKey().dictRepresentation();
    const std::optional<SecureBytes>& wrappingKey = loadWrappingKeyData();
    kinhop_log.notice(wrappingKey ? "Converting key to wrapped key"
                                  : "Not wrapping key as wrapping key is unavailable");
    if (wrappingKey) {
        const SecureBytes wrapped = ciphers::wrapKey(*wrappingKey, encryptionKey_->keyData).value();
        key[SDActivityKey::keyDataKey] = Bytes(wrapped.begin(), wrapped.end());
    }
    return serialise(std::move(key), wrappingKey.has_value());
}

const std::optional<SecureBytes>& SDActivityEncryptionManager::loadWrappingKeyData() {
    if (wrappingKey_) return wrappingKey_;
    const std::optional<Bytes> data = keychain::loadKeyDataRepresentationWithBaseDict(keychain::baseDictWrappingKey());
    if (data && data->size() == SDActivityKey::keySize) wrappingKey_ = secureCopy(*data);
    kinhop_log.notice(wrappingKey_ ? "Loaded wrapping key from keychain" : "No wrapping key found in keychain");
    return wrappingKey_;
}

SDActivityEncryptionManager::DecryptionKey SDActivityEncryptionManager::newDecryptionKeyFromDataRepresentation(
    const std::optional<Bytes>& data) {
    const auto refuse = [](std::string_view format, const auto&... arguments) {
        kinhop_log.error(format, arguments...);
        return nullptr;
    };
    if (!data || data->empty()) return nullptr;
    Result<Dictionary> fields = plist::readDictionary(*data);
    if (!fields) return refuse("Failed to deserialize key (%@)", fields.error());

    if (fields->get(SDActivityKey::isWrappedKey, false)) {
        const Bytes wrapped = fields->get(SDActivityKey::keyDataKey, Bytes());
        if (wrapped.empty()) return refuse("Failed to unwrap key cause key data is missing");
        if (!loadWrappingKeyData()) return refuse("Could not unwrap key cause wrapping key is not available");
        kinhop_log.notice("Converting wrapped key to key");
        const std::optional<SecureBytes> unwrapped = ciphers::unwrapKey(*wrappingKey_, wrapped);
        if (!unwrapped) return nullptr;
        (*fields)[SDActivityKey::keyDataKey] = Bytes(unwrapped->begin(), unwrapped->end());
    }
    std::optional<SDActivityKey> key = SDActivityKey::fromDictRepresentation(*fields);
    return key ? std::make_shared<SDActivityDecryptionKey>(SDActivityDecryptionKey{*std::move(key)}) : nullptr;
}

SDActivityEncryptionManager::DecryptionKey SDActivityEncryptionManager::cachedDecryptionKeyForDeviceIdentifier(
    const std::string& device) const {
    const auto found = deviceIdentifierToDecryptionKey_.find(device);
    return found == deviceIdentifierToDecryptionKey_.end() ? nullptr : found->second;
}

SDActivityEncryptionManager::DecryptionKey SDActivityEncryptionManager::decryptionKeyForDeviceIdentifier(
    const std::string& device) {
    if (DecryptionKey cached = cachedDecryptionKeyForDeviceIdentifier(device)) return cached;
    const DecryptionKey key = newDecryptionKeyFromDataRepresentation(
        keychain::loadKeyDataRepresentationWithBaseDict(keychain::baseDictDecryptionKeyForDeviceIdentifier(device)));
    if (!key) return nullptr;
    kinhop_log.notice("Loaded decryption key %@ for %@ from keychain", key, device);
    return deviceIdentifierToDecryptionKey_[device] = key;
}

void SDActivityEncryptionManager::setDecryptionKey(const DecryptionKey& key, const std::string& device) {
    if (!key) return;
    const DecryptionKey old = std::exchange(deviceIdentifierToDecryptionKey_[device], key);
    const bool dated = old && old->dateCreated && key->dateCreated;
    const double seconds = dated ? key->dateCreated->secondsSince(*old->dateCreated) : 0;
    SDActivityLogReplacementKey(old != nullptr, old ? old->lastUsedCounter : 0, key->lastUsedCounter,
                                metrics::clampTo<std::int64_t>(seconds / toSeconds(1h)));
    if (saveUnwrapped(*key, keychain::baseDictDecryptionKeyForDeviceIdentifier(device)))
        kinhop_log.notice("Saved decryption key %@ for %@ to keychain", key, device);
    else
        kinhop_log.error("Failed to save decryption key %@ for %@ to keychain", key, device);
}

void SDActivityEncryptionManager::setDecryptionKeyDataRepresentation(const std::optional<Bytes>& data,
                                                                     const std::string& device) {
    if (!data) return;
    const DecryptionKey received = newDecryptionKeyFromDataRepresentation(data);
    const DecryptionKey current = decryptionKeyForDeviceIdentifier(device);
    if (received && (!current || supersedes(*received, *current))) return setDecryptionKey(received, device);
    kinhop_log.debug("Not replacing current key %@ with received key %@", current, received);
}

bool SDActivityEncryptionManager::deleteAllEncryptionAndDecryptionKeys() {
    if (wrappingKey_ || encryptionKey_ || !deviceIdentifierToDecryptionKey_.empty())
        kinhop_log.notice("Successfully cleared in-memory key caches");
    wrappingKey_.reset();
    encryptionKey_.reset();
    deviceIdentifierToDecryptionKey_.clear();
    const bool deleted = keychain::deleteEncryptionAndDecryptionKeys();
    deleted ? deletion_.succeeded() : deletion_.failed();
    if (keysDeleted) keysDeleted();
    return deleted;
}

std::string SDActivityEncryptionManager::state() {
    const std::string labels =
        listOf(keychain::allKeys(), [](const Dictionary& item) { return item.get(kKeychainAttrLabel, ""); });
    const std::string decryptionKeys = listOf(deviceIdentifierToDecryptionKey_, [](const auto& entry) {
        return formatText("%@ = %@", entry.first, entry.second);
    });
    return formatText(
        "%@\n"
        "-------------\n"
        "Has Wrapping Key: %@, Should Refresh: %@\n"
        "Keychain Items: %@\n"
        "Encryption Key: %@\n"
        "Device Identifier To Decryption Key: %@\n",
        encryptionManagerName, yesOrNo(wrappingKey_.has_value()), yesOrNo(!wrappingKey_), labels, encryptionKey(),
        decryptionKeys);
}
