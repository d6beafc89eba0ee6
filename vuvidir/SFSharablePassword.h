#pragma once

#include "platform/crypto/PrivateKey.h"

// Passwords that are beamed as links. For any thread.

// An app hands over "SharablePassword://user:password@site"; only "EncryptedCredential:..." may leave the device.
// Schemes are compared without regard to case.
inline constexpr std::string_view SFSharablePasswordURLSchemeForFlicket = "SharablePassword";
inline constexpr std::string_view SFEncryptedCredentialURLScheme = "EncryptedCredential";

bool SFAppMayShareCredentials(std::string_view bundleID);

struct SFSharablePassword {
    std::string displayName;  // the site
    std::string user, password;

    std::string passwordManagerURL() const;  // the link in the clear: never log it
    bool operator==(const SFSharablePassword&) const = default;
};

std::optional<SFSharablePassword> SFSharablePasswordForURL(std::string_view url);

// The public key is the one of the receiver's account certificate, and only its private key opens the link.
std::optional<std::string> SFSharablePasswordFlicketURLEncryptedString(const SFSharablePassword& credential,
                                                                       ByteView publicKey);
std::optional<SFSharablePassword> SFSharablePasswordForEncryptedFlicketURL(std::string_view url, const PrivateKey& key);
