#pragma once

#include "common/LibSerialization.h"

// The fields of credentials and requirements, by number. Nothing here talks to the credential manager. Property data
// points into the record and is valid while that lives.

enum VCMCredentialProperty : std::uint32_t {
    // Of every credential; only the user id can be set.
    kVCMCredentialPropertyHeaderValue = 1,
    kVCMCredentialPropertyHeaderWord = 2,
    kVCMCredentialPropertyType = 3,
    kVCMCredentialPropertyVersion = 4,
    kVCMCredentialPropertyUserId = 5,
    // Of several types.
    kVCMCredentialPropertyIdentifier = 100,  // empty while it is all zeros
    kVCMCredentialPropertyDataWord = 101,
    kVCMCredentialPropertyPasscodeWord = 102,
    // Of one type each.
    kVCMCredentialPropertyPassphrase = 200,
    kVCMCredentialPropertyPassphrasePurpose = 201,
    kVCMCredentialPropertyBiometryA = 300,
    kVCMCredentialPropertyBiometryB = 301,
    kVCMCredentialPropertyBiometryC = 302,
    kVCMCredentialPropertyOutputA = 400,
    kVCMCredentialPropertyOutputB = 401,
    kVCMCredentialPropertyUuidA = 501,  // both empty while they are all zeros
    kVCMCredentialPropertyUuidB = 502,
    kVCMCredentialPropertyDenyListFormat = 601,
    kVCMCredentialPropertyDenyListRevision = 602,
};

enum VCMRequirementProperty : std::uint32_t {
    kVCMRequirementPropertyType = 1,
    kVCMRequirementPropertyState = 2,
    kVCMRequirementPropertyPriority = 3,
    kVCMRequirementPropertyDataWord = 100,
    kVCMRequirementPropertyPassphrasePurpose = 200,
    kVCMRequirementPropertyBiometryA = 300,
    kVCMRequirementPropertyBiometryB = 301,
    kVCMRequirementPropertyBiometryC = 302,
    kVCMRequirementPropertyOutput = 400,
    kVCMRequirementPropertyK = 700,
};

VCMStatus LibCall_VCMCredentialCreate(std::uint32_t type, VCMCredentialRef* credential);
std::uint32_t LibCall_VCMCredentialGetType(const VCMCredential* credential);  // 0 for none
VCMStatus LibCall_VCMCredentialSetProperty(VCMCredential* credential, std::uint32_t property, ByteView data);
VCMStatus LibCall_VCMCredentialGetPropertyData(const VCMCredential* credential, std::uint32_t property, ByteView* data);

// These three answer 0 for no requirement.
std::uint32_t LibCall_VCMRequirementGetType(const VCMRequirement* requirement);
std::uint32_t LibCall_VCMRequirementGetState(const VCMRequirement* requirement);
std::uint32_t LibCall_VCMRequirementGetPriority(const VCMRequirement* requirement);
// Also fails for a property that the requirement's data is too short to hold.
VCMStatus LibCall_VCMRequirementGetPropertyData(const VCMRequirement* requirement, std::uint32_t property,
                                                ByteView* data);

namespace vcm {

struct RequirementProperty {
    std::uint32_t property;
    ByteView data;
};
// Those that a requirement shows without being asked for them by number.
std::vector<RequirementProperty> listedProperties(const VCMRequirement& requirement);

}  // namespace vcm
