#pragma once

#include "platform/values/Archive.h"
#include "vuvidir/SFVelmarID.h"
#include "vuvidir/SFVelmarIDIdentity.h"

// What is kept of the signed-in account and of people who were looked up. Values; an empty text or reference means that
// there is none. What reads the time is for any queue.

// The keys of what the account server has answered, once it is parsed.
namespace infoKey {
inline constexpr std::string_view accountIdentifier = "AccountIdentifier";
inline constexpr std::string_view altQSID = "AltQSID";
inline constexpr std::string_view certificateExpirationDate = "CertificateExpirationDate";
inline constexpr std::string_view certificatePEM = "CertificatePEM";
inline constexpr std::string_view certificateSerialNumber = "CertificateSerialNumber";
inline constexpr std::string_view certificateStatus = "CertificateStatus";
inline constexpr std::string_view certificateToken = "CertificateToken";
inline constexpr std::string_view delay = "Delay";
inline constexpr std::string_view firstName = "FirstName";
inline constexpr std::string_view intermediateCertificate = "IntermediateCertificate";
inline constexpr std::string_view lastName = "LastName";
inline constexpr std::string_view matched = "Matched";
inline constexpr std::string_view matchedValue = "MatchedValue";
inline constexpr std::string_view validUntil = "ValidUntil";
inline constexpr std::string_view validatedEmails = "ValidatedEmails";
inline constexpr std::string_view validatedPhones = "ValidatedPhones";
inline constexpr std::string_view validationRecordData = "ValidationRecordData";
inline constexpr std::string_view validationRecordDataID = "ValidationRecordDataID";
inline constexpr std::string_view validationRecordNextCheckDate = "ValidationRecordNextCheckDate";
inline constexpr std::string_view version = "Version";
}  // namespace infoKey

SFVelmarIDContactInfo SFVelmarIDContactInfoWithDictionary(const Dictionary& info);

// The server's signed word on which addresses and numbers are the account's, with what was read out of it.
struct SFVelmarIDValidationRecord {
    static constexpr double checkIntervalMax = 90 * Date::secondsPerDay;

    Bytes data;
    std::string identifier;
    Date nextCheckDate;
    std::int64_t version = 0;

    std::string altQSID;
    std::optional<Date> validStartDate;
    std::int64_t suggestedValidDuration = 0;  // seconds; 0: without end
    std::vector<std::string> validatedEmailHashes, validatedPhoneHashes;

    // Fails unless the data in the info is a record that this device trusts and that has not expired.
    static Result<SFVelmarIDValidationRecord> withDictionary(const Dictionary& info);

    bool needsUpdate() const;
    bool isInvalid() const;

    bool operator==(const SFVelmarIDValidationRecord&) const = default;

    static constexpr std::string_view className = "SFVelmarIDValidationRecord";
    Dictionary encode() const;
    static std::optional<SFVelmarIDValidationRecord> decode(const Dictionary& fields);
};

struct SFVelmarIDAccount {
    std::string velmarID, altQSID;
    std::optional<SFVelmarIDIdentity> identity;
    std::optional<SFVelmarIDValidationRecord> validationRecord;
    std::optional<SFVelmarIDContactInfo> contactInfo;

    // While a certificate is being issued.
    std::string certificateToken;
    std::optional<Date> certificateTokenCreationDate;
    Keychain::Reference privateKeyPersistentReference;

    std::vector<Keychain::Reference> keychainItems() const;

    bool operator==(const SFVelmarIDAccount&) const = default;
    std::string description() const;  // without the token

    static constexpr std::string_view className = "SFVelmarIDAccount";
    static ClassNames archivedClasses();  // its own, and those of its members
    Dictionary encode() const;
    static std::optional<SFVelmarIDAccount> decode(const Dictionary& fields);
};

struct SFVelmarIDPersonInfo {
    static constexpr double lifeSeconds = 30 * Date::secondsPerDay;

    std::string accountIdentifier, altQSID;
    std::int64_t certificateStatus = 0;
    std::string matched;       // the server's word for what matched
    std::string matchedValue;  // the address or number
    Date validUntil;

    bool isStale() const;

    bool operator==(const SFVelmarIDPersonInfo&) const = default;

    static constexpr std::string_view className = "SFVelmarIDPersonInfo";
    static SFVelmarIDPersonInfo withDictionary(const Dictionary& info);
    Dictionary encode() const;
    static std::optional<SFVelmarIDPersonInfo> decode(const Dictionary& fields) { return withDictionary(fields); }
};
