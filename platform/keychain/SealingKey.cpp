#include "platform/keychain/SealingKey.h"

#include "platform/crypto/Ciphers.h"

namespace {

class KeyFile final : public SealingKey {
public:
    explicit KeyFile(Device& device) : device_(device) {}

    Result<SecureBytes> forSealing() override {
        TRY(makeFolders(folder()));
        const Descriptor lock = TRY(lockFile(folder() / "lock"));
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
        if (key.size() != ciphers::keySize) return posixError(posix::badMessage, "the keychain's key is damaged");
        return key;
    }

private:
    Path folder() const { return device_.libraryFolder() / "KeychainKey"; }
    Path file() const { return folder() / "key"; }

    Device& device_;
};

}  // namespace

std::shared_ptr<SealingKey> sealingKeyInFile(Device& device) { return std::make_shared<KeyFile>(device); }
