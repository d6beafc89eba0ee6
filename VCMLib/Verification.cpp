#include <limits>

#include "VCMLib/Origin.h"
#include "VCMLib/Transport.h"
#include "VCMLib/VCMLib.h"

using namespace vcm;

namespace {

constexpr std::uint32_t anyCredentialAge = std::numeric_limits<std::uint32_t>::max();

struct Verdict {
    bool satisfied = false;
    VCMRequirementRef requirement;
};

VCMStatus verifyPolicyInternal(const VCMContext* context, const char* policyId, bool preflight,
                               std::uint32_t maxGlobalCredentialAge, const VCMParameters& parameters,
                               Verdict& verdict) {
    return traced(__func__, [&] {
        return frontCommands().verifyPolicy(context, policyId, preflight, maxGlobalCredentialAge, parameters,
                                            &verdict.satisfied, &verdict.requirement);
    });
}

VCMStatus verifyPlainPolicy(const VCMContext* context, const char* policyId, bool preflight,
                            const VCMVerdictCallback& processRequirement) {
    VCM_REQUIRE_GIVEN(processRequirement);
    Verdict verdict;
    VCM_TRY(verifyPolicyInternal(context, policyId, preflight, 0, {}, verdict));
    processRequirement(verdict.satisfied, verdict.requirement.get());
    return kVCMErrorSuccess;
}

VCMStatus verifyAclConstraintInternal(VCMCommand command, const VCMVerifyAclConstraint& record, Verdict& verdict) {
    return traced(__func__, [&]() -> VCMStatus {
        std::size_t size = 0;
        VCM_TRY(GetSerializedVerifyAclConstraintSize(command, record, &size));
        SecureBytes input(size);
        VCM_TRY(SerializeVerifyAclConstraint(command, record, input, &size));
        return frontCommands().verify(command, input, verdict.satisfied, &verdict.requirement);
    });
}

void VCMContextVerifyAclConstraintForOperationCommand(VCMCommand command, const VCMContext* context,
                                                      ByteView aclConstraint, ByteView operation, bool preflight,
                                                      const VCMParameters& parameters,
                                                      std::uint32_t maxGlobalCredentialAge,
                                                      const VCMVerificationCallback& processRequirement) {
    const Trace trace(__func__);
    Verdict verdict;
    const auto verify = [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(context);
        VCM_REQUIRE(!aclConstraint.empty(), "aclConstraint && aclConstraintLength");
        VCM_REQUIRE_GIVEN(processRequirement);
        const VCMVerifyAclConstraint record{context->handle, secureCopy(aclConstraint), secureCopy(operation),
                                            preflight,       maxGlobalCredentialAge,    parameters};
        return checkStep(origin, verifyAclConstraintInternal(command, record, verdict));
    };
    const VCMStatus status = verify();
    if (processRequirement) processRequirement(status, verdict.satisfied, verdict.requirement.get());
    trace.leave();
}

}  // namespace

VCMStatus VCMContextVerifyPolicy(const VCMContext* context, const char* policyId,
                                 const VCMVerdictCallback& processRequirement) {
    constexpr bool preflight = false;
    return traced(__func__, [&] { return verifyPlainPolicy(context, policyId, preflight, processRequirement); });
}

VCMStatus VCMContextVerifyPolicyWithPreflight(const VCMContext* context, const char* policyId, bool preflight,
                                              const VCMVerdictCallback& processRequirement) {
    return traced(__func__, [&] { return verifyPlainPolicy(context, policyId, preflight, processRequirement); });
}

void VCMContextVerifyPolicyEx(const VCMContext* context, const char* policyId, bool preflight,
                              const VCMParameters& parameters, std::uint32_t maxGlobalCredentialAge,
                              const VCMVerificationCallback& processRequirement) {
    traced(__func__, [&] {
        VCM_REQUIRE_ELSE(processRequirement, "processRequirement", void());
        Verdict verdict;
        const VCMStatus status = checkStep(
            origin, verifyPolicyInternal(context, policyId, preflight, maxGlobalCredentialAge, parameters, verdict));
        processRequirement(status, verdict.satisfied, verdict.requirement.get());
    });
}

void VCMGlobalContextVerifyPolicy(const char* policyId, bool preflight, const VCMParameters& parameters,
                                  const VCMVerificationCallback& processRequirement) {
    traced(__func__, [&] {
        VCMContextRef context;
        if (const VCMStatus failure = checkStep(origin, VCMContextCreate(&context))) {
            if (processRequirement) processRequirement(failure, false, nullptr);
            return;
        }
        VCMContextVerifyPolicyEx(context.get(), policyId, preflight, parameters, anyCredentialAge, processRequirement);
        VCMContextDelete(context, VCMDestroy::yes);
    });
}

void VCMContextVerifyAclConstraint(const VCMContext* context, ByteView aclConstraint, bool preflight,
                                   const VCMParameters& parameters, std::uint32_t maxGlobalCredentialAge,
                                   const VCMVerificationCallback& processRequirement) {
    VCMContextVerifyAclConstraintForOperationCommand(VCMCommand::verifyAclConstraint, context, aclConstraint, {},
                                                     preflight, parameters, maxGlobalCredentialAge, processRequirement);
}

void VCMContextVerifyAclConstraintForOperation(const VCMContext* context, ByteView aclConstraint, ByteView operation,
                                               bool preflight, const VCMParameters& parameters,
                                               std::uint32_t maxGlobalCredentialAge,
                                               const VCMVerificationCallback& processRequirement) {
    VCMContextVerifyAclConstraintForOperationCommand(VCMCommand::verifyAclConstraintForOperation, context,
                                                     aclConstraint, operation, preflight, parameters,
                                                     maxGlobalCredentialAge, processRequirement);
}

VCMStatus VCMParseAclAndCopyConstraintCharacteristics(ByteView acl,
                                                      const VCMOutcomeCallback& processConstraintCharacteristics) {
    const Trace trace(__func__);
    SecureBytes reply(largeReplyCapacity);
    const auto parse = [&]() -> VCMStatus {
        VCM_REQUIRE(!acl.empty(), "acl && aclLength");
        VCM_REQUIRE_GIVEN(processConstraintCharacteristics);
        const VCMProcessAcl record{.acl = secureCopy(acl)};
        std::size_t size = 0;
        VCM_TRY(GetSerializedProcessAclSize(record, &size));
        SecureBytes input(size);
        VCM_TRY(SerializeProcessAcl(record, input, &size));
        return frontCommands().send(VCMCommand::processAcl, ByteView(input).first(size), reply);
    };
    const VCMStatus status = parse();
    if (processConstraintCharacteristics) {
        processConstraintCharacteristics(status, status == kVCMErrorSuccess ? reply : ByteView{});
    }
    return trace.leave(status);
}
