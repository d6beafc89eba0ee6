#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Posted on the main queue when the signed-in account's signing identity or validation record has changed.
inline constexpr std::string_view SFVelmarIDIdentityDidChangeNotification =
    "com.velmar.Vuvidir.VelmarIDIdentityDidChange";
inline constexpr std::string_view SFVelmarIDValidationRecordDidChangeNotification =
    "com.velmar.Vuvidir.VelmarIDValidationRecordDidChange";

// Where the record's data lies in the info about a validation record.
inline constexpr std::string_view kVelmarIDAccountValidationRecordData = "VelmarIDAccountValidationRecordData";

enum class SFVelmarIDAccountState : std::int64_t {
    unknown = 0,
    allGood = 1,
    identityInvalid = 2,
    validationRecordInvalid = 3,
    identityRequestInProgress = 4,
    certificateExpired = 5,
    noCertificate = 6,
    passwordInvalid = 7,
    passwordInaccessible = 8,
    noAccount = 9,
    noIdentity = 10,
    noPrivateKey = 11,
    noIntermediateCertificate = 12,
    userNotSignedIn = 13,
    deviceNotUnlockedOnce = 14,
};

// What the account server knows of an account's owner.
struct SFVelmarIDContactInfo {
    std::string firstName, lastName;
    std::vector<std::string> validatedEmailAddresses, validatedPhoneNumbers;

    bool operator==(const SFVelmarIDContactInfo&) const = default;
};
