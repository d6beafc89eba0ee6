#pragma once

#include "platform/crypto/Certificate.h"
#include "platform/keychain/SealingKey.h"

// The certificates, private keys and tokens of accounts, a file for each; KeychainItem.h has all other secrets. Keys
// and tokens are sealed. Every add makes an item of its own, also of what is there already, so removing one never takes
// another's. Cheap to make, and for any thread and program. An item that is not there reads as "no such file".
class Keychain {
public:
    using Reference = Bytes;  // finds an item again, also after a restart
    enum class Kind { certificate, privateKey, token };

    explicit Keychain(Device& device = Device::current()) : Keychain(device, sealingKeyInFile(device)) {}
    Keychain(Device& device, std::shared_ptr<SealingKey> key) : device_(device), key_(std::move(key)) {}

    Result<Reference> addCertificate(std::string_view account, std::string_view label, const Certificate& added) const;
    Result<Reference> addPrivateKey(std::string_view account, const PrivateKey& added) const;
    Result<Certificate> certificate(const Reference& reference) const;
    Result<PrivateKey> privateKey(const Reference& reference) const;
    Result<void> remove(const Reference& reference) const;  // one that is gone already is no error

    // An account has one token for each service.
    Result<void> setToken(std::string_view account, std::string_view service, std::string_view token) const;
    Result<std::string> token(std::string_view account, std::string_view service) const;
    Result<void> removeToken(std::string_view account, std::string_view service) const;

    // Without an account: of all.
    Result<std::vector<Reference>> find(Kind kind, const std::optional<std::string>& account = {}) const;
    Result<void> removeAll(Kind kind, const std::optional<std::string>& account = {}) const;

private:
    Path folder() const { return device_.libraryFolder() / "Keychain"; }
    Path fileOf(const Reference& reference) const { return folder() / toHex(reference); }
    Result<void> write(const Reference& reference, Kind kind, std::string_view account, std::string_view label,
                       ByteView content) const;
    Result<Dictionary> readItem(const Reference& reference) const;
    Result<SecureBytes> read(const Reference& reference, Kind kind) const;

    Device& device_;
    const std::shared_ptr<SealingKey> key_;
};
