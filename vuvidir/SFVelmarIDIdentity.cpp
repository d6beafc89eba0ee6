#include "vuvidir/SFVelmarIDIdentity.h"

#include "platform/values/RecordFields.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFVelmarIDErrors.h"

namespace {

constexpr double renewalSeconds = 30 * 86400;

constexpr auto identityFields = [](auto& identity, auto field) {
    field("velmarID", identity.velmarID);
    field("altQSID", identity.altQSID);
    field("accountIdentifier", identity.accountIdentifier);
    field("serialNumber", identity.serialNumber);
    field("intermediateSerialNumber", identity.intermediateCertificateSerialNumber);
    field("expirationDate", identity.certificateExpirationDate);
    field("intermediateExpirationDate", identity.intermediateCertificateExpirationDate);
    field("certificate", identity.certificatePersistentReference);
    field("intermediate", identity.intermediateCertificatePersistentReference);
    field("privateKey", identity.privateKeyPersistentReference);
    field("lastValidationAttemptDate", identity.lastValidationAttemptDate);
    field("lastValidationDate", identity.lastValidationDate);
    field("modificationDate", identity.modificationDate);
    field("linkedToCurrentUser", identity.linkedToCurrentUser);
};

}  // namespace

Result<Certificate> SFVelmarIDIdentity::copyCertificate() const {
    return Keychain().certificate(certificatePersistentReference);
}

Result<Certificate> SFVelmarIDIdentity::copyIntermediateCertificate() const {
    return Keychain().certificate(intermediateCertificatePersistentReference);
}

Result<PrivateKey> SFVelmarIDIdentity::copyPrivateKey() const {
    return Keychain().privateKey(privateKeyPersistentReference);
}

Result<SigningIdentity> SFVelmarIDIdentity::copyIdentity() const {
    const PrivateKey key = TRY(copyPrivateKey());
    const Certificate certificate = TRY(copyCertificate()), intermediate = TRY(copyIntermediateCertificate());
    return SigningIdentity{key, {certificate, intermediate}};
}

bool SFVelmarIDIdentity::certificateExpired() const {
    return Device::current().engine.wallTime() > certificateExpirationDate;
}

bool SFVelmarIDIdentity::isInvalid() const {
    return certificateExpired() || Device::current().engine.wallTime() > intermediateCertificateExpirationDate ||
           !copyIdentity();
}

bool SFVelmarIDIdentity::needsRenewal() const {
    return certificateExpirationDate.secondsSince(Device::current().engine.wallTime()) < renewalSeconds;
}

Result<void> SFVelmarIDIdentity::verifyKeys() const {
    const auto identity = copyIdentity();
    const bool mismatch = identity && !identity->certificate().belongsTo(identity->key);
    return mismatch ? SFStatusError(velmarIDStatus::mismatch) : Error();
}

std::vector<Keychain::Reference> SFVelmarIDIdentity::keychainItems() const {
    return {certificatePersistentReference, intermediateCertificatePersistentReference, privateKeyPersistentReference};
}

void SFVelmarIDIdentity::removeFromKeychain() const {
    for (const Keychain::Reference& item : keychainItems()) SFVelmarIDRemoveKeychainItem(item);
}

bool SFVelmarIDIdentity::operator==(const SFVelmarIDIdentity& other) const {
    SFVelmarIDIdentity compared = other;
    compared.altQSID = altQSID;
    return encode() == compared.encode();
}

std::string SFVelmarIDIdentity::description() const {
    return formatText("SFVelmarIDIdentity %@, account identifier %@, serial number %@, expires %@", velmarID,
                      accountIdentifier, serialNumber, certificateExpirationDate);
}

Dictionary SFVelmarIDIdentity::encode() const { return recordFields::encode(*this, identityFields); }

std::optional<SFVelmarIDIdentity> SFVelmarIDIdentity::decode(const Dictionary& fields) {
    return recordFields::decode<SFVelmarIDIdentity>(fields, identityFields);
}

void SFVelmarIDRemoveKeychainItem(const Keychain::Reference& reference) {
    if (const Error error = Keychain().remove(reference).error())
        framework_log.error("### Removing a keychain item failed with error %@", error);
}
