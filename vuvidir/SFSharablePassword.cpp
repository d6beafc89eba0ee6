#include "vuvidir/SFSharablePassword.h"

#include "platform/crypto/Ciphers.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

// An encrypted link holds a fresh public key and the sealed link in the clear, both in hexadecimal, with a dot between.

namespace {

std::optional<std::string_view> afterScheme(std::string_view url, std::string_view scheme) {
    if (!equalIgnoringCase(schemeOfURL(url), scheme)) return {};
    return url.substr(scheme.size() + 1);
}

std::optional<SecureBytes> messageKey(const PrivateKey& own, ByteView other, ByteView freshPublicKey) {
    const auto secret = own.agree(other);
    if (!secret) return {};
    return ciphers::deriveKey(*secret, SFEncryptedCredentialURLScheme, freshPublicKey);
}

}  // namespace

bool SFAppMayShareCredentials(std::string_view bundleID) {
    return bundleID == "com.velmar.Preferences" || bundleID == "com.velmar.Roamly" ||
           bundleID == "com.velmar.RoamlyBeta";
}

std::string SFSharablePassword::passwordManagerURL() const {
    return std::string(SFSharablePasswordURLSchemeForFlicket) + "://" + percentEscaped(user) + ":" +
           percentEscaped(password) + "@" + percentEscaped(displayName);
}

std::optional<SFSharablePassword> SFSharablePasswordForURL(std::string_view url) {
    constexpr std::string_view slashes = "//";
    std::string_view rest = afterScheme(url, SFSharablePasswordURLSchemeForFlicket).value_or("");
    if (!rest.starts_with(slashes)) return {};
    rest.remove_prefix(slashes.size());
    const std::size_t colon = rest.find(':'), at = rest.rfind('@');
    if (at == rest.npos || colon > at) return {};
    const auto user = percentUnescaped(rest.substr(0, colon));
    const auto password = percentUnescaped(rest.substr(colon + 1, at - colon - 1));
    const auto site = percentUnescaped(rest.substr(at + 1));
    if (!user || !password || !site) return {};
    return SFSharablePassword{*site, *user, *password};
}

std::optional<std::string> SFSharablePasswordFlicketURLEncryptedString(const SFSharablePassword& credential,
                                                                       ByteView publicKey) {
    const PrivateKey fresh = PrivateKey::generate();
    const auto key = messageKey(fresh, publicKey, fresh.publicKey());
    if (!key) return {};
    return std::string(SFEncryptedCredentialURLScheme) + ":" + toHex(fresh.publicKey()) + "." +
           toHex(ciphers::sealOnce(*key, asBytes(credential.passwordManagerURL())));
}

std::optional<SFSharablePassword> SFSharablePasswordForEncryptedFlicketURL(std::string_view url,
                                                                           const PrivateKey& key) {
    const auto pieces = split(afterScheme(url, SFEncryptedCredentialURLScheme).value_or(""), '.');
    if (pieces.size() != 2) return {};
    const auto fresh = fromHex(pieces[0]), sealed = fromHex(pieces[1]);
    const auto opener = fresh && sealed ? messageKey(key, *fresh, *fresh) : std::nullopt;
    const auto link = opener ? ciphers::unseal(*opener, *sealed) : std::nullopt;
    return link ? SFSharablePasswordForURL(asText(*link)) : std::nullopt;
}
