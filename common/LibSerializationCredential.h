#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/keystore/CredentialManagerInterface.h"

// Something that a user has proven. In memory it is its serialised form: a header, then a block of data whose size
// the type fixes. Its fields are reached as properties (common/LibCallProperties.h).
class VCMCredential {
public:
    static constexpr std::size_t headerSize = 32;
    static constexpr std::size_t passphraseLengthOffset = 36, passphraseOffset = 40, passphraseLengthMax = 128;

    static bool isKnownType(std::uint32_t type);
    explicit VCMCredential(std::uint32_t type);  // a known one

    std::uint32_t type() const { return wordAt(record_, 0); }
    ByteView record() const { return record_; }
    MutableByteView record() { return record_; }
    ByteView identity() const;  // the part of its data that tells it from others of its type
    // Of a passphrase credential. Nothing when its length word, which may have come from outside, is too large.
    std::optional<ByteView> passphrase() const;

private:
    SecureBytes record_;
};
using VCMCredentialRef = std::unique_ptr<VCMCredential>;

VCMStatus GetSerializedCredentialSize(const VCMCredential* credential, std::size_t* outSize);
VCMStatus SerializeCredential(const VCMCredential* credential, MutableByteView outBuffer, std::size_t* outSize);
VCMStatus DeserializeCredential(ByteView buffer, VCMCredentialRef* credential, std::size_t* consumedBytes);

// One credential with its context and scope. Only the global scope goes without a handle.
VCMStatus GetSerializedAddCredentialSize(const VCMHandle* handle, const VCMCredential* credential, VCMScope scope,
                                         std::size_t* outSize);
VCMStatus SerializeAddCredential(const VCMHandle* handle, const VCMCredential* credential, VCMScope scope,
                                 MutableByteView outBuffer, std::size_t* outSize);
VCMStatus DeserializeAddCredential(ByteView buffer, VCMHandle* handle, VCMCredentialRef* credential, VCMScope* scope);

// Removing and replacing use the same record.
inline constexpr auto& GetSerializedRemoveCredentialSize = GetSerializedAddCredentialSize;
inline constexpr auto& SerializeRemoveCredential = SerializeAddCredential;
inline constexpr auto& DeserializeRemoveCredential = DeserializeAddCredential;
inline constexpr auto& GetSerializedReplacePassphraseCredentialSize = GetSerializedAddCredentialSize;
inline constexpr auto& SerializeReplacePassphraseCredential = SerializeAddCredential;
inline constexpr auto& DeserializeReplacePassphraseCredential = DeserializeAddCredential;
