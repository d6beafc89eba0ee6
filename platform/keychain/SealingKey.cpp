#include "platform/keychain/SealingKey.h"

#include "platform/crypto/Ciphers.h"

namespace {

constexpr std::size_t sealSaltSize = 16;

SecureBytes keyForPlace(ByteView key, ByteView salt, ByteView place) {
    return ciphers::deriveKey(key, "sealed in place", joined({salt, place}));
}

class KeyFile final : public SealingKey {
public:
    KeyFile(Device& device, Path folder) : device_(device), folder_(std::move(folder)) {}

    Result<SecureBytes> forSealing() override {
        TRY(makeFolders(folder_));
        const Descriptor lock = TRY(lockFile(folder_ / "lock"));
        if (auto key = forUnsealing(); !key.error().is(posix::domain, posix::noSuchFile)) return key;
        SecureBytes key(ciphers::keySize);
        device_.random.fill(key);
        TRY(replaceFile(file(), key));
        return key;
    }

    Result<SecureBytes> forUnsealing() override {
        Bytes content = TRY(readFile(file(), ciphers::keySize));
        SecureBytes key = secureCopy(content);
        wipe(content.data(), content.size());
        if (key.size() != ciphers::keySize) return posixError(posix::illegalSequence, "the keychain's key is damaged");
        return key;
    }

private:
    Path file() const { return folder_ / "key"; }

    Device& device_;
    const Path folder_;
};

}  // namespace

Result<Bytes> SealingKey::seal(ByteView clear, ByteView place, Random& random) {
    Bytes sealed = random.bytes(sealSaltSize);
    append(sealed, ciphers::sealOnce(keyForPlace(TRY(forSealing()), sealed, place), clear));
    return sealed;
}

Result<Bytes> SealingKey::unseal(ByteView sealed, ByteView place) {
    const ByteView salt = sealed.first(std::min(sealed.size(), sealSaltSize));
    const auto clear = ciphers::unseal(keyForPlace(TRY(forUnsealing()), salt, place), sealed.subspan(salt.size()));
    if (!clear) return posixError(posix::illegalSequence, "what was sealed is damaged");
    return Bytes(clear->begin(), clear->end());
}

std::shared_ptr<SealingKey> sealingKeyInFile(Device& device) {
    return sealingKeyInFile(device, device.libraryFolder() / "KeychainKey");
}

std::shared_ptr<SealingKey> sealingKeyInFile(Device& device, Path folder) {
    return std::make_shared<KeyFile>(device, std::move(folder));
}
