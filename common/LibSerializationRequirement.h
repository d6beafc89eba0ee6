#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/keystore/CredentialManagerInterface.h"

// Types 1 to 16 exist. All but 4, 5 and 7 are leaves.
enum VCMRequirementType : std::uint32_t {
    kVCMRequirementTypePasscodeValidated = 1,
    kVCMRequirementTypePassphraseEntered = 2,
    kVCMRequirementTypeBiometryMatched = 3,
    kVCMRequirementTypeAnd = 4,
    kVCMRequirementTypeOr = 5,
    kVCMRequirementTypeKofN = 7,
    kVCMRequirementTypeUserOutputDisplayed = 13,
};

// What a policy or an ACL still asks for: a tree whose leaves are single conditions.
struct VCMRequirement {
    std::uint32_t type = 0;
    std::uint32_t state = 0;
    std::uint32_t priority = 0;
    SecureBytes data;                             // of a leaf
    std::uint32_t k = 0;                          // of K-of-N
    std::vector<VCMRequirement> subrequirements;  // of the others

    bool isComposite() const;
    bool operator==(const VCMRequirement&) const = default;
};
using VCMRequirementRef = std::unique_ptr<VCMRequirement>;

// How many levels a serialised tree may have.
inline constexpr int kVCMRequirementDepthMax = 64;

VCMStatus GetSerializedRequirementSize(const VCMRequirement* requirement, std::size_t* outSize);
VCMStatus SerializeRequirement(const VCMRequirement* requirement, MutableByteView buffer, std::size_t* bufferSize);
VCMStatus DeserializeRequirement(ByteView buffer, VCMRequirementRef* requirement, std::size_t* consumedBytes);
