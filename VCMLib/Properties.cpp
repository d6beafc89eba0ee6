#include "VCMLib/Origin.h"
#include "VCMLib/Transport.h"
#include "VCMLib/VCMLib.h"

using namespace vcm;

namespace {

VCMStatus handOutProperty(auto getData, const auto* record, std::uint32_t property,
                          const VCMDataCallback& processProperty) {
    VCM_REQUIRE_GIVEN(processProperty);
    ByteView data;
    VCM_TRY(getData(record, property, &data));
    processProperty(data);
    return kVCMErrorSuccess;
}

}  // namespace

VCMStatus VCMCredentialGetProperty(const VCMCredential* credential, std::uint32_t property,
                                   const VCMDataCallback& processProperty) {
    return traced(__func__, [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(credential);
        return handOutProperty(VCMCredentialGetPropertyData, credential, property, processProperty);
    });
}

VCMStatus VCMRequirementGetProperty(const VCMRequirement* requirement, std::uint32_t property,
                                    const VCMDataCallback& processProperty) {
    return traced(__func__, [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(requirement);
        return handOutProperty(VCMRequirementGetPropertyData, requirement, property, processProperty);
    });
}

VCMStatus VCMRequirementGetProperties(const VCMRequirement* requirement,
                                      const std::function<void(std::uint32_t, ByteView)>& processProperty) {
    return traced(__func__, [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(requirement);
        VCM_REQUIRE_GIVEN(processProperty);
        for (const auto& [property, data] : listedProperties(*requirement)) processProperty(property, data);
        return kVCMErrorSuccess;
    });
}

void VCMRequirementGetSubrequirements(const VCMRequirement* requirement,
                                      const std::function<void(const VCMRequirement*)>& processSubrequirement) {
    traced(__func__, [&] {
        VCM_REQUIRE_ELSE(requirement, "requirement", void());
        VCM_REQUIRE_ELSE(processSubrequirement, "processSubrequirement", void());
        if (!requirement->isComposite()) return;
        for (const VCMRequirement& subrequirement : requirement->subrequirements) {
            processSubrequirement(&subrequirement);
        }
    });
}
