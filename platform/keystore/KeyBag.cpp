#include "platform/keystore/KeyBag.h"

#include "platform/crypto/Ciphers.h"
#include "platform/crypto/Digest.h"
#include "platform/keystore/DeviceLock.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/SettingsFile.h"

namespace vkx {
namespace {

constexpr std::string_view secretKey = "Secret", uuidKey = "UUID", saltKey = "PasscodeSalt",
                           passcodeKey = "PasscodeDigest", roundsKey = "PasscodeRounds", escrowPrefix = "Escrow-";
constexpr std::size_t saltSize = 20;

std::string escrowKey(ByteView peer) { return std::string(escrowPrefix) + toHex(peer); }

bool hasIdentity(const Dictionary& contents) {
    return contents.get(secretKey, Bytes{}).size() == ciphers::keySize && Uuid::parse(contents.get(uuidKey, ""));
}

Result<Bytes> passcodeDigest(ByteView passcode, ByteView salt, std::uint32_t rounds) {
    const auto stretched = ciphers::stretch(passcode, salt, rounds);
    if (!stretched) return posixError(posix::invalidArgument);
    return Bytes(stretched->begin(), stretched->end());
}

class DeviceKeyBag final : public KeyBag {
public:
    explicit DeviceKeyBag(Device& device)
        : KeyBag(device.random),
          facts_(device),
          lock_(device),
          file_(device.libraryFolder() / "KeyStore" / "bag.plist") {}

    std::int64_t lockState() const override { return facts_.get(facts::lockState); }
    bool wasUnlockedSinceBoot() const override { return facts_.wasUnlockedSinceBoot(); }
    Result<void> lock() override { return lock_.lockAtOnce(); }
    Result<void> unlock() override { return lock_.unlockUnchecked(); }

private:
    Result<Dictionary> read() const override { return file_.load(); }
    Result<void> update(const Change& change) override { return file_.update(change); }
    bool recordsDropped() const override { return facts_.get(facts::escrowRecordsDropped); }
    Result<void> markRecordsDropped() override { return facts_.set(facts::escrowRecordsDropped, true); }

    const Facts facts_;
    const DeviceLock lock_;
    const SettingsFile file_;
};

class MemoryKeyBag final : public KeyBag {
public:
    explicit MemoryKeyBag(Random& random) : KeyBag(random) {}

    std::int64_t lockState() const override { return lockState_; }
    bool wasUnlockedSinceBoot() const override { return true; }
    Result<void> lock() override { return setLockState(facts::bagLocked); }
    Result<void> unlock() override { return setLockState(facts::bagUnlocked); }

private:
    Result<void> setLockState(std::int64_t state) {
        if (lockState_ == facts::bagUnlocked) recordsDropped_ = false;
        lockState_ = state;
        return {};
    }
    Result<Dictionary> read() const override { return contents_; }
    Result<void> update(const Change& change) override {
        change(contents_);
        return {};
    }
    bool recordsDropped() const override { return recordsDropped_; }
    Result<void> markRecordsDropped() override {
        recordsDropped_ = true;
        return {};
    }

    std::int64_t lockState_ = facts::bagUnlocked;
    bool recordsDropped_ = false;
    Dictionary contents_;
};

}  // namespace

std::unique_ptr<KeyBag> KeyBag::ofDevice(Device& device) { return std::make_unique<DeviceKeyBag>(device); }

std::unique_ptr<KeyBag> KeyBag::inMemory(Random& random) { return std::make_unique<MemoryKeyBag>(random); }

// A file that cannot be read just now is an error, never a new bag: that would make all keys look foreign.
Result<Dictionary> KeyBag::contents() {
    Dictionary contents = TRY(read());
    if (hasIdentity(contents)) return contents;
    TRY(update([&](Dictionary& stored) {
        if (!hasIdentity(stored)) {
            stored = {{secretKey, random_.bytes(ciphers::keySize)}, {uuidKey, random_.uuid().text()}};
        }
        contents = stored;
    }));
    return contents;
}

Result<SecureBytes> KeyBag::secret() { return secureCopy(TRY(contents()).get(secretKey, Bytes{})); }

Result<Uuid> KeyBag::uuid() { return *Uuid::parse(TRY(contents()).get(uuidKey, "")); }

Result<bool> KeyBag::hasPasscode() { return !TRY(read()).get(passcodeKey, Bytes{}).empty(); }

Result<void> KeyBag::setPasscode(ByteView passcode, std::uint32_t rounds) {
    TRY(contents());
    const Bytes salt = random_.bytes(saltSize);
    const Bytes digest = passcode.empty() ? Bytes{} : TRY(passcodeDigest(passcode, salt, rounds));
    return update([&](Dictionary& stored) {
        if (!digest.empty() && stored.get(passcodeKey, Bytes{}).empty())
            for (const Entry& entry : Dictionary(stored))
                if (entry.key.starts_with(escrowPrefix)) stored.erase(entry.key);
        stored.merge({{saltKey, salt}, {passcodeKey, digest}, {roundsKey, rounds}});
    });
}

Result<bool> KeyBag::acceptsPasscode(ByteView passcode) {
    const Dictionary stored = TRY(contents());
    const Bytes wanted = stored.get(passcodeKey, Bytes{});
    if (wanted.empty()) return false;
    const Bytes digest =
        TRY(passcodeDigest(passcode, stored.get(saltKey, Bytes{}), stored.get(roundsKey, passcodeRounds)));
    return ciphers::equalInConstantTime(digest, wanted);
}

Result<void> KeyBag::storeEscrowRecord(ByteView peer, ByteView escrowSecret) {
    dropToken(peer, TokenUse::toAccept);
    return update([&](Dictionary& stored) { stored[escrowKey(peer)] = sha256(escrowSecret); });
}

Result<void> KeyBag::removeEscrowRecord(ByteView peer) {
    dropToken(peer, TokenUse::toAccept);
    return update([&](Dictionary& stored) { stored.erase(escrowKey(peer)); });
}

Result<bool> KeyBag::hasEscrowRecord(ByteView peer) { return TRY(contents()).contains(escrowKey(peer)); }

Result<bool> KeyBag::acceptsEscrowSecret(ByteView peer, ByteView escrowSecret) {
    const Dictionary stored = TRY(contents());
    return ciphers::equalInConstantTime(sha256(escrowSecret), stored.get(escrowKey(peer), Bytes{}));
}

bool KeyBag::areRecordsUnwrapped() const {
    const std::int64_t state = lockState();
    if (state == facts::bagDisabled) return false;
    return state == facts::bagUnlocked || (wasUnlockedSinceBoot() && !recordsDropped());
}

Result<void> KeyBag::dropUnwrappedRecords() {
    std::erase_if(tokens_, [](const auto& token) { return token.first.second == TokenUse::toAccept; });
    return markRecordsDropped();
}

const SecureBytes* KeyBag::token(ByteView peer, TokenUse use) const {
    const auto found = tokens_.find({toHex(peer), use});
    return found == tokens_.end() ? nullptr : &found->second;
}

void KeyBag::keepToken(ByteView peer, TokenUse use, SecureBytes token) {
    tokens_[{toHex(peer), use}] = std::move(token);
}

void KeyBag::dropToken(ByteView peer, TokenUse use) { tokens_.erase({toHex(peer), use}); }

}  // namespace vkx
