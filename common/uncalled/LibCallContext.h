#pragma once

#include "common/LibCall.h"

// The operations on contexts, over a transport of the caller's. The library's front has its own.

VCMStatus LibCall_VCMContextCreate(const VCMTransport& transport, VCMContextRef* context, std::uint8_t* logLevel);
VCMStatus LibCall_VCMContextDelete(const VCMTransport& transport, VCMContextRef& context, VCMDestroy destroy);
VCMStatus LibCall_VCMContexAddCredentialWithScope(const VCMTransport& transport, const VCMContext* context,
                                                  const VCMCredential* credential, VCMScope scope);
VCMStatus LibCall_VCMContexRemoveCredentialsByTypeAndScope(const VCMTransport& transport, const VCMContext* context,
                                                           std::uint32_t type, VCMScope scope);
VCMStatus LibCall_VCMContextVerifyPolicyAndCopyRequirementEx(const VCMTransport& transport, const VCMContext* context,
                                                             const char* policyId, bool preflight,
                                                             const VCMParameters& parameters,
                                                             std::uint32_t maxGlobalCredentialAge, bool* satisfied,
                                                             VCMRequirementRef* requirement);
VCMStatus LibCall_VCMKernDoubleClickNotify(const VCMTransport& transport);
