#include "common/LibCallProperties.h"

#include <algorithm>

#include "common/Checks.h"
#include "common/Origin.h"

namespace {

constexpr std::uint32_t everyType = 0;

// Where a property lies in the records of one type.
struct Field {
    std::uint32_t property, type;
    std::size_t offset, size;
    std::string_view sizeCheck;  // empty: it cannot be set
    std::string_view typeCheck = "0";
};

constexpr std::string_view is16 = "dataLength == 16", is32 = "dataLength == 32";
constexpr std::string_view isWord = "dataLength == sizeof(uint32_t)", isUuid = "dataLength == sizeof(uuid_t)";
constexpr std::string_view ofPassphrase = "credential->type == kVCMCredentialTypePassphraseEntered";
constexpr std::string_view ofBiometry = "credential->type == kVCMCredentialTypeBiometryMatched";
constexpr std::string_view ofOutput = "credential->type == kVCMCredentialTypeUserOutputDisplayed";
constexpr std::string_view ofPasscode2 = "credential->type == kVCMCredentialTypePasscodeValidated2";
constexpr std::string_view ofDenyList = "credential->type == kVCMCredentialTypeModuleDenyList";

// Offsets count from the start of the record.
constexpr Field credentialFields[] = {
    {kVCMCredentialPropertyHeaderValue, everyType, 16, 8},
    {kVCMCredentialPropertyHeaderWord, everyType, 24, 4},
    {kVCMCredentialPropertyType, everyType, 0, 4},
    {kVCMCredentialPropertyVersion, everyType, 4, 4},
    {kVCMCredentialPropertyUserId, everyType, 12, 4, "dataLength == sizeof(uid_t)"},
    {kVCMCredentialPropertyIdentifier, kVCMCredentialTypePasscodeValidated, 44, 16, is16},
    {kVCMCredentialPropertyIdentifier, kVCMCredentialTypeBiometryMatched, 104, 16, is16},
    {kVCMCredentialPropertyIdentifier, kVCMCredentialTypeKinvaleUnlock, 40, 16, is16},
    {kVCMCredentialPropertyDataWord, kVCMCredentialTypePasscodeValidated, 32, 4, isWord},
    {kVCMCredentialPropertyDataWord, kVCMCredentialTypeBiometryMatched, 32, 4, isWord},
    {kVCMCredentialPropertyDataWord, kVCMCredentialTypeKinvaleUnlock, 32, 4, isWord},
    {kVCMCredentialPropertyDataWord, kVCMCredentialTypePasscodeValidated2, 32, 4, isWord},
    {kVCMCredentialPropertyPasscodeWord, kVCMCredentialTypePasscodeValidated, 36, 4, "dataLength == sizeof(int32_t)"},
    {kVCMCredentialPropertyPassphrase, kVCMCredentialTypePassphraseEntered, VCMCredential::passphraseOffset,
     VCMCredential::passphraseLengthMax, "dataLength <= 128", ofPassphrase},
    {kVCMCredentialPropertyPassphrasePurpose, kVCMCredentialTypePassphraseEntered, 32, 4,
     "dataLength == sizeof(VCMPassphrasePurpose)", ofPassphrase},
    {kVCMCredentialPropertyBiometryA, kVCMCredentialTypeBiometryMatched, 36, 16, is16, ofBiometry},
    {kVCMCredentialPropertyBiometryB, kVCMCredentialTypeBiometryMatched, 68, 32, is32, ofBiometry},
    {kVCMCredentialPropertyBiometryC, kVCMCredentialTypeBiometryMatched, 52, 16, is16, ofBiometry},
    {kVCMCredentialPropertyOutputA, kVCMCredentialTypeUserOutputDisplayed, 32, 32, is32, ofOutput},
    {kVCMCredentialPropertyOutputB, kVCMCredentialTypeUserOutputDisplayed, 64, 24, "dataLength == 24", ofOutput},
    {kVCMCredentialPropertyUuidA, kVCMCredentialTypePasscodeValidated2, 36, 16, isUuid, ofPasscode2},
    {kVCMCredentialPropertyUuidB, kVCMCredentialTypePasscodeValidated2, 52, 16, isUuid, ofPasscode2},
    {kVCMCredentialPropertyDenyListFormat, kVCMCredentialTypeModuleDenyList, 32, 4,
     "dataLength == sizeof(VCMModuleDenyListFormat)", ofDenyList},
    {kVCMCredentialPropertyDenyListRevision, kVCMCredentialTypeModuleDenyList, 36, 4,
     "dataLength == sizeof(VCMModuleDenyListRevision)", ofDenyList},
};

constexpr std::string_view ofBiometryRequirement = "requirement->type == kVCMRequirementTypeBiometryMatched";

// Offsets count from the start of the data. Properties are listed in this order.
constexpr Field requirementFields[] = {
    {kVCMRequirementPropertyType, everyType, 0, 4},
    {kVCMRequirementPropertyState, everyType, 0, 4},
    {kVCMRequirementPropertyPriority, everyType, 0, 4},
    {kVCMRequirementPropertyDataWord, kVCMRequirementTypePasscodeValidated, 0, 4},
    {kVCMRequirementPropertyDataWord, kVCMRequirementTypeBiometryMatched, 0, 4},
    {kVCMRequirementPropertyPassphrasePurpose, kVCMRequirementTypePassphraseEntered, 0, 4, "",
     "requirement->type == kVCMCredentialTypePassphraseEntered"},
    {kVCMRequirementPropertyBiometryA, kVCMRequirementTypeBiometryMatched, 4, 16, "", ofBiometryRequirement},
    {kVCMRequirementPropertyBiometryC, kVCMRequirementTypeBiometryMatched, 20, 16, "", ofBiometryRequirement},
    {kVCMRequirementPropertyBiometryB, kVCMRequirementTypeBiometryMatched, 36, 32, "", ofBiometryRequirement},
    {kVCMRequirementPropertyOutput, kVCMRequirementTypeUserOutputDisplayed, 0, 32, "",
     "requirement->type == kVCMRequirementTypeUserOutputDisplayed"},
    {kVCMRequirementPropertyK, kVCMRequirementTypeKofN, 0, 4, "", "requirement->type == kVCMRequirementTypeKofN"},
};

bool belongsTo(const Field& field, std::uint32_t type) { return field.type == everyType || field.type == type; }

// Logs the failed check when the type has no such property.
const Field* findField(std::span<const Field> fields, std::uint32_t property, std::uint32_t type) {
    std::string_view check = "0";
    for (const Field& field : fields) {
        if (field.property != property) continue;
        if (belongsTo(field, type)) return &field;
        check = field.typeCheck;
    }
    vcm::checkFailed(origin, check);
    return nullptr;
}

bool isEmptyWhileZero(std::uint32_t property) {
    return property == kVCMCredentialPropertyIdentifier || property == kVCMCredentialPropertyUuidA ||
           property == kVCMCredentialPropertyUuidB;
}

ByteView bytesOf(const std::uint32_t& word) { return {reinterpret_cast<const std::uint8_t*>(&word), sizeof word}; }

std::optional<ByteView> requirementField(const VCMRequirement& requirement, const Field& field) {
    switch (field.property) {
        case kVCMRequirementPropertyType: return bytesOf(requirement.type);
        case kVCMRequirementPropertyState: return bytesOf(requirement.state);
        case kVCMRequirementPropertyPriority: return bytesOf(requirement.priority);
        case kVCMRequirementPropertyK: return bytesOf(requirement.k);
    }
    if (field.offset + field.size > requirement.data.size()) return {};
    return ByteView(requirement.data).subspan(field.offset, field.size);
}

std::uint32_t headerWord(const VCMRequirement* requirement, std::uint32_t VCMRequirement::*word) {
    VCM_REQUIRE_ELSE(requirement, "requirement", 0);
    return requirement->*word;
}

}  // namespace

VCMStatus LibCall_VCMCredentialCreate(std::uint32_t type, VCMCredentialRef* credential) {
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE(VCMCredential::isKnownType(type), "0");
    *credential = std::make_unique<VCMCredential>(type);
    return kVCMErrorSuccess;
}

std::uint32_t LibCall_VCMCredentialGetType(const VCMCredential* credential) {
    VCM_REQUIRE_ELSE(credential, "credential", 0);
    return credential->type();
}

VCMStatus LibCall_VCMCredentialSetProperty(VCMCredential* credential, std::uint32_t property, ByteView data) {
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE(!data.data() == data.empty(), "(data && dataLength) || (!data && !dataLength)");
    const Field* field = findField(credentialFields, property, credential->type());
    if (!field) return kVCMErrorBadParameter;
    VCM_REQUIRE(!field->sizeCheck.empty(), "0");
    const bool isPassphrase = property == kVCMCredentialPropertyPassphrase;
    VCM_REQUIRE(isPassphrase ? data.size() <= field->size : data.size() == field->size, field->sizeCheck);

    const MutableByteView record = credential->record();
    if (isPassphrase || property == kVCMCredentialPropertyIdentifier) {
        setWordAt(record, field->offset - wordSize, data.size());
    }
    std::ranges::copy(data, record.subspan(field->offset).begin());
    return kVCMErrorSuccess;
}

VCMStatus LibCall_VCMCredentialGetPropertyData(const VCMCredential* credential, std::uint32_t property,
                                               ByteView* data) {
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE_GIVEN(data);
    const Field* field = findField(credentialFields, property, credential->type());
    if (!field) return kVCMErrorBadParameter;
    if (property == kVCMCredentialPropertyPassphrase) {
        VCM_REQUIRE(credential->passphrase(), field->sizeCheck);
        *data = *credential->passphrase();
        return kVCMErrorSuccess;
    }
    const ByteView bytes = credential->record().subspan(field->offset, field->size);
    const bool unset = isEmptyWhileZero(property) && std::ranges::count(bytes, 0) == std::ssize(bytes);
    *data = unset ? ByteView{} : bytes;
    return kVCMErrorSuccess;
}

std::uint32_t LibCall_VCMRequirementGetType(const VCMRequirement* requirement) {
    return headerWord(requirement, &VCMRequirement::type);
}

std::uint32_t LibCall_VCMRequirementGetState(const VCMRequirement* requirement) {
    return headerWord(requirement, &VCMRequirement::state);
}

std::uint32_t LibCall_VCMRequirementGetPriority(const VCMRequirement* requirement) {
    return headerWord(requirement, &VCMRequirement::priority);
}

VCMStatus LibCall_VCMRequirementGetPropertyData(const VCMRequirement* requirement, std::uint32_t property,
                                                ByteView* data) {
    VCM_REQUIRE_GIVEN(requirement);
    VCM_REQUIRE_GIVEN(data);
    const Field* field = findField(requirementFields, property, requirement->type);
    if (!field) return kVCMErrorBadParameter;
    const auto bytes = requirementField(*requirement, *field);
    VCM_REQUIRE(bytes, "offset + length <= requirement->dataLength");
    *data = *bytes;
    return kVCMErrorSuccess;
}

std::vector<vcm::RequirementProperty> vcm::listedProperties(const VCMRequirement& requirement) {
    std::vector<RequirementProperty> listed;
    for (const Field& field : requirementFields) {
        if (!belongsTo(field, requirement.type) || field.property == kVCMRequirementPropertyOutput) continue;
        if (const auto bytes = requirementField(requirement, field)) listed.push_back({field.property, *bytes});
    }
    return listed;
}
