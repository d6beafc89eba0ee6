#pragma once

#include "platform/keychain/Keychain.h"

// An account's certificate, its private key and the certificate of its issuer, as references into the device's
// keychain. A value; what reads the keychain or the time is for any queue.
struct SFVelmarIDIdentity {
    std::string velmarID, altQSID;
    std::string accountIdentifier;  // the certificate's common name
    std::string serialNumber, intermediateCertificateSerialNumber;
    Date certificateExpirationDate, intermediateCertificateExpirationDate;
    Keychain::Reference certificatePersistentReference, intermediateCertificatePersistentReference,
        privateKeyPersistentReference;
    Date lastValidationAttemptDate, lastValidationDate, modificationDate;
    bool linkedToCurrentUser = false;

    Result<Certificate> copyCertificate() const;
    Result<Certificate> copyIntermediateCertificate() const;
    Result<PrivateKey> copyPrivateKey() const;
    Result<SigningIdentity> copyIdentity() const;

    bool certificateExpired() const;
    bool isInvalid() const;     // one of the certificates has expired, or an item cannot be had
    bool needsRenewal() const;  // in the last 30 days
    // Fails only when key and certificate are both at hand and do not belong together.
    Result<void> verifyKeys() const;

    std::vector<Keychain::Reference> keychainItems() const;
    void removeFromKeychain() const;

    bool operator==(const SFVelmarIDIdentity& other) const;  // leaves out altQSID
    std::string description() const;

    static constexpr std::string_view className = "SFVelmarIDIdentity";
    Dictionary encode() const;
    static std::optional<SFVelmarIDIdentity> decode(const Dictionary& fields);
};

// Logs a failure. An empty reference names nothing.
void SFVelmarIDRemoveKeychainItem(const Keychain::Reference& reference);
