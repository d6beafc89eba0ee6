#include "vuvidir/SFVelmarIDRecords.h"

#include "platform/log/Log.h"
#include "platform/values/RecordFields.h"
#include "platform/values/StoredDate.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

constexpr std::string_view contactInfoField = "contactInfo";

constexpr auto contactFields = [](auto& contact, auto field) {
    field(infoKey::firstName, contact.firstName);
    field(infoKey::lastName, contact.lastName);
    field(infoKey::validatedEmails, contact.validatedEmailAddresses);
    field(infoKey::validatedPhones, contact.validatedPhoneNumbers);
};

constexpr auto answeredFields = [](auto& record, auto field) {
    field(infoKey::validationRecordData, record.data);
    field(infoKey::validationRecordDataID, record.identifier);
    field(infoKey::validationRecordNextCheckDate, record.nextCheckDate);
    field(infoKey::version, record.version);
};

constexpr auto signedFields = [](auto& record, auto field) {
    field(recordKey::altQSID, record.altQSID);
    field(recordKey::validAsOf, record.validStartDate);
    field(recordKey::validDuration, record.suggestedValidDuration);
    field(recordKey::emailHashes, record.validatedEmailHashes);
    field(recordKey::phoneHashes, record.validatedPhoneHashes);
};

constexpr auto validationFields = [](auto& record, auto field) {
    answeredFields(record, field);
    signedFields(record, field);
};

constexpr auto accountFields = [](auto& account, auto field) {
    field("velmarID", account.velmarID);
    field("altQSID", account.altQSID);
    field("identity", account.identity);
    field("validationRecord", account.validationRecord);
    field("certificateToken", account.certificateToken);
    field("certificateTokenCreationDate", account.certificateTokenCreationDate);
    field("privateKey", account.privateKeyPersistentReference);
};

constexpr auto personFields = [](auto& person, auto field) {
    field(infoKey::accountIdentifier, person.accountIdentifier);
    field(infoKey::altQSID, person.altQSID);
    field(infoKey::certificateStatus, person.certificateStatus);
    field(infoKey::matched, person.matched);
    field(infoKey::matchedValue, person.matchedValue);
    field(infoKey::validUntil, person.validUntil);
};

}  // namespace

SFVelmarIDContactInfo SFVelmarIDContactInfoWithDictionary(const Dictionary& info) {
    return recordFields::decode<SFVelmarIDContactInfo>(info, contactFields);
}

Result<SFVelmarIDValidationRecord> SFVelmarIDValidationRecord::withDictionary(const Dictionary& info) {
    auto record = recordFields::decode<SFVelmarIDValidationRecord>(info, answeredFields);
    const Dictionary parsed = TRY(SFVelmarIDParseValidationRecordData(record.data));
    recordFields::decodeInto(record, parsed, signedFields);
    if (record.isInvalid()) return SFStatusError(velmarIDStatus::notTrusted);
    return record;
}

bool SFVelmarIDValidationRecord::needsUpdate() const {
    return hasCome(nextCheckDate, Device::current().engine.wallTime(), checkIntervalMax);
}

bool SFVelmarIDValidationRecord::isInvalid() const {
    return data.empty() || (validStartDate && suggestedValidDuration > 0 &&
                            Device::current().engine.wallTime().secondsSince(*validStartDate) >
                                static_cast<double>(suggestedValidDuration));
}

Dictionary SFVelmarIDValidationRecord::encode() const { return recordFields::encode(*this, validationFields); }

std::optional<SFVelmarIDValidationRecord> SFVelmarIDValidationRecord::decode(const Dictionary& fields) {
    return recordFields::decode<SFVelmarIDValidationRecord>(fields, validationFields);
}

std::vector<Keychain::Reference> SFVelmarIDAccount::keychainItems() const {
    auto items = identity ? identity->keychainItems() : std::vector<Keychain::Reference>();
    if (!privateKeyPersistentReference.empty()) items.push_back(privateKeyPersistentReference);
    return items;
}

std::string SFVelmarIDAccount::description() const {
    return formatText("SFVelmarIDAccount %@, altQSID %@, validation record %@, identity %@", velmarID, altQSID,
                      validationRecord ? validationRecord->identifier : "(null)", identity);
}

ClassNames SFVelmarIDAccount::archivedClasses() {
    return {className, SFVelmarIDIdentity::className, SFVelmarIDValidationRecord::className};
}

Dictionary SFVelmarIDAccount::encode() const {
    Dictionary fields = recordFields::encode(*this, accountFields);
    if (contactInfo) fields[contactInfoField] = recordFields::encode(*contactInfo, contactFields);
    return fields;
}

std::optional<SFVelmarIDAccount> SFVelmarIDAccount::decode(const Dictionary& fields) {
    auto account = recordFields::decode<SFVelmarIDAccount>(fields, accountFields);
    if (account.velmarID.empty()) return {};
    if (const auto* contact = fields.find<Dictionary>(contactInfoField))
        account.contactInfo = SFVelmarIDContactInfoWithDictionary(*contact);
    return account;
}

bool SFVelmarIDPersonInfo::isStale() const {
    return hasCome(validUntil, Device::current().engine.wallTime(), lifeSeconds);
}

SFVelmarIDPersonInfo SFVelmarIDPersonInfo::withDictionary(const Dictionary& info) {
    return recordFields::decode<SFVelmarIDPersonInfo>(info, personFields);
}

Dictionary SFVelmarIDPersonInfo::encode() const { return recordFields::encode(*this, personFields); }
