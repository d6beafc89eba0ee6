#include "account-service/AccountAuthority.h"

#include "platform/accounts/AccountSession.h"
#include "platform/crypto/Digest.h"
#include "platform/crypto/SignedData.h"
#include "platform/keychain/Keychain.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr double authorityDays = 20 * 365;
constexpr std::int64_t recordSeconds = 180 * 86400;
constexpr std::string_view keychainAccount = "authority";
constexpr std::size_t identityCount = 3;

Array hashesOf(const std::vector<std::string>& texts) {
    Array hashes;
    for (const std::string& text : texts) hashes.push_back(toHex(sha256(text)));
    return hashes;
}

Result<void> store(const Keychain& keychain, std::string_view role, const SigningIdentity& identity) {
    std::string pem = identity.key.pem();
    for (const Certificate& certificate : identity.chain) pem += certificate.pem();
    return keychain.setToken(keychainAccount, role, pem);
}

Result<SigningIdentity> load(const Keychain& keychain, std::string_view role) {
    const std::string pem = TRY(keychain.token(keychainAccount, role));
    const PrivateKey key = TRY(PrivateKey::fromPem(pem));
    const CertificateChain chain = TRY(chainFromPem(pem));
    return SigningIdentity{key, chain};
}

}  // namespace

AccountAuthority AccountAuthority::found(Date now) {
    const auto terms = [now](std::string_view name) {
        return CertificateTerms::lasting(std::string(name), now, authorityDays);
    };
    const auto root = CertificateAuthority::root(terms("Velmar ID Root"));
    const auto issuer = root.intermediate(terms("Velmar ID Issuer"));
    return {root.certificate(), issuer, issuer.issueIdentity(terms(SFVelmarIDRecordSignerName)),
            issuer.issueIdentity(terms(accountServerCertificateName))};
}

Result<AccountAuthority> AccountAuthority::in(Device& home) {
    TRY(makeFolders(home.folder));
    const Descriptor lock = TRY(lockFile(home.folder / "authority.lock"));
    const Keychain keychain(home);
    const Path anchorFile = home.folder / "anchor.pem";

    // With less the founding was cut short. Never over keys that exist: all devices would lose their accounts.
    if (TRY(keychain.find(Keychain::Kind::token)).size() < identityCount) {
        const AccountAuthority founded = found(home.engine.wallTime());
        TRY(replaceFile(anchorFile, asBytes(founded.anchor.pem())));
        TRY(store(keychain, "record signer", founded.recordSigner));
        TRY(store(keychain, "server", founded.server));
        TRY(store(keychain, "issuer", founded.issuer.identity));
    }
    const Certificate anchor = TRY(Certificate::fromPem(asText(TRY(readFile(anchorFile)))));
    const SigningIdentity issuer = TRY(load(keychain, "issuer")), recordSigner = TRY(load(keychain, "record signer")),
                          server = TRY(load(keychain, "server"));
    return AccountAuthority{anchor, {issuer}, recordSigner, server};
}

Bytes AccountAuthority::validationRecord(const AccountHolder& holder, Date now) const {
    const Dictionary record{{recordKey::altQSID, holder.altQSID},
                            {recordKey::validAsOf, now},
                            {recordKey::validDuration, recordSeconds},
                            {recordKey::emailHashes, hashesOf(holder.emails)},
                            {recordKey::phoneHashes, hashesOf(holder.phoneDigits())}};
    return signData(*plist::write(record), recordSigner);
}
