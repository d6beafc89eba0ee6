#include "VelmarIDAgent/TestAccounts.h"

#include "VelmarIDAgent/SDVelmarIDDatabaseManager.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/accounts/AccountStore.h"
#include "platform/crypto/Digest.h"

namespace {

constexpr double secondsUntilNextCheck = 30 * 86400;

AccountHolder holderOf(const TestAccounts::Person& person) {
    AccountHolder holder = *AccountHolder::with(person.name, person.emails, person.phones);
    holder.altQSID = toHex(sha256(person.name));
    return holder;
}

SFVelmarIDIdentity storedIdentity(const AccountHolder& holder, const SigningIdentity& signing) {
    const Certificate &certificate = signing.chain[0], &intermediate = signing.chain[1];
    const Keychain keychain;
    return {.velmarID = holder.name,
            .altQSID = holder.altQSID,
            .accountIdentifier = holder.commonName(),
            .serialNumber = certificate.serialNumber(),
            .certificateExpirationDate = certificate.notAfter(),
            .intermediateCertificateExpirationDate = intermediate.notAfter(),
            .certificatePersistentReference = *keychain.addCertificate(holder.name, "", certificate),
            .intermediateCertificatePersistentReference = *keychain.addCertificate(holder.name, "", intermediate),
            .privateKeyPersistentReference = *keychain.addPrivateKey(holder.name, signing.key)};
}

}  // namespace

TestAccounts::TestAccounts(TestWorld& world)
    : engine_(world.engine), authority_(AccountAuthority::found(world.engine.wallTime())) {}

void TestAccounts::signIn(TestDevice& device, const Person& person) const {
    giveAnchor(device);
    const AccountHolder holder = holderOf(person);
    const Dictionary info{
        {infoKey::validationRecordData, validationRecordOf(person)},
        {infoKey::validationRecordNextCheckDate, engine_.wallTime().plusSeconds(secondsUntilNextCheck)},
        {infoKey::validatedEmails, toArray(holder.emails)},
        {infoKey::validatedPhones, toArray(holder.phones)}};
    device.run([&] {
        SDVelmarIDDatabaseManager database;
        database.addVelmarID(holder.name);
        database.setIdentity(storedIdentity(holder, identityOf(person)), holder.name);
        database.setContactInfo(SFVelmarIDContactInfoWithDictionary(info),
                                *SFVelmarIDValidationRecord::withDictionary(info), holder.name);
        *AccountStore().setPrimaryAccount(Account{holder.name, "1", holder.altQSID, holder.emails, holder.phones});
    });
}

void TestAccounts::giveAnchor(TestDevice& device) const {
    *AccountServerBag(device.device).setServer({"", authority_.anchor.pem()});
}

SigningIdentity TestAccounts::identityOf(const Person& person) const {
    return authority_.issuer.issueIdentity(holderOf(person).certificateTerms(engine_.wallTime()));
}

Bytes TestAccounts::validationRecordOf(const Person& person) const {
    return authority_.validationRecord(holderOf(person), engine_.wallTime());
}

std::string TestAccounts::accountIdentifierOf(const Person& person) { return holderOf(person).commonName(); }
