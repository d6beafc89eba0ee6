/*
 * Small helpers around account identities: they cut a certificate chain, fetch the primary account
 * and put an account state into words.
 */
#include "Daemon/status/Certificates.h"

CertificateChain SDCertificateChainForIdentity(const SigningIdentity& identity, std::size_t startIndex) {
    const CertificateChain& chain = identity.chain;
    // The clamp keeps the range valid: of a chain of 2, index 1 leaves out the identity's own
    // certificate, and index 5 gives an empty chain instead of running past the end.
    return {chain.begin() + std::min(startIndex, chain.size()), chain.end()};
}

std::optional<Account> SDPrimaryVelmarAccount(const AccountStore& store) { return store.primaryAccount(); }

std::string_view SFVelmarIDAccountStateToString(SFVelmarIDAccountState state) {
    using enum SFVelmarIDAccountState;
    // Without a default case, compilers can warn when a new state has no text here.
    switch (state) {
        case unknown: return "Unknown";
        case allGood: return "All Good";
        case identityInvalid: return "Identity Invalid";
        case validationRecordInvalid: return "Validation Record Invalid";
        case identityRequestInProgress: return "Identity Request In Progress";
        case certificateExpired: return "Certificate Expired";
        case noCertificate: return "No Certificate";
        case passwordInvalid: return "Password Invalid";
        case passwordInaccessible: return "Password Inaccessible";
        case noAccount: return "No Account";
        case noIdentity: return "No Identity";
        case noPrivateKey: return "No Private Key";
        case noIntermediateCertificate: return "No Intermediate Certificate";
        case userNotSignedIn: return "User Not Signed In";
        case deviceNotUnlockedOnce: return "Device Not Unlocked Once";
    }
    return "?";
}
