#include "common/uncalled/LibCallContext.h"

#include "common/Origin.h"

using vcm::Commands;
using vcm::printFailure;

VCMStatus LibCall_VCMContextCreate(const VCMTransport& transport, VCMContextRef* context, std::uint8_t* logLevel) {
    const Commands commands(origin, transport);
    return printFailure(__func__,
                        commands.createContext(context, logLevel, "outputBufferSize == sizeof(outputBuffer)"));
}

VCMStatus LibCall_VCMContextDelete(const VCMTransport& transport, VCMContextRef& context, VCMDestroy destroy) {
    return printFailure(__func__, Commands(origin, transport).deleteContext(context, destroy));
}

VCMStatus LibCall_VCMContexAddCredentialWithScope(const VCMTransport& transport, const VCMContext* context,
                                                  const VCMCredential* credential, VCMScope scope) {
    const Commands commands(origin, transport);
    return printFailure(__func__, commands.sendCredential(VCMCommand::addCredential, context, credential, scope));
}

VCMStatus LibCall_VCMContexRemoveCredentialsByTypeAndScope(const VCMTransport& transport, const VCMContext* context,
                                                           std::uint32_t type, VCMScope scope) {
    const Commands commands(origin, transport);
    return printFailure(__func__, commands.removeKind(VCMCommand::removeCredentialsByType, context, type, scope));
}

VCMStatus LibCall_VCMContextVerifyPolicyAndCopyRequirementEx(const VCMTransport& transport, const VCMContext* context,
                                                             const char* policyId, bool preflight,
                                                             const VCMParameters& parameters,
                                                             std::uint32_t maxGlobalCredentialAge, bool* satisfied,
                                                             VCMRequirementRef* requirement) {
    const Commands commands(origin, transport);
    return printFailure(__func__, commands.verifyPolicy(context, policyId, preflight, maxGlobalCredentialAge,
                                                        parameters, satisfied, requirement));
}

VCMStatus LibCall_VCMKernDoubleClickNotify(const VCMTransport& transport) {
    return printFailure(__func__, Commands(origin, transport).send(VCMCommand::doubleClickNotify, {}));
}
