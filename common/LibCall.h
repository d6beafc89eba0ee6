#pragma once

#include "common/Commands.h"
#include "common/LibCallProperties.h"

// The library's operations over a transport of the caller's. They keep no state and open no connection. One that
// fails prints its name and status to standard output.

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
VCMStatus LibCall_VCMRequirementDelete(const VCMTransport& transport, VCMRequirementRef requirement);

// Data is absent, or 1 to 64 bytes for a variable and 1 to 256 for a control.
VCMStatus LibCall_VCMSetEnvironmentVariable(const VCMTransport& transport, void* transportContext,
                                            std::uint32_t variable, ByteView data);
VCMStatus LibCall_VCMKernelControl(const VCMTransport& transport, void* transportContext, std::uint32_t code,
                                   ByteView data, MutableByteView output, std::size_t* outputLength);
VCMStatus LibCall_VCMPing(const VCMTransport& transport);
VCMStatus LibCall_VCMKernDoubleClickNotify(const VCMTransport& transport);

// A command as the credential manager takes it: the header, then the payload.
SecureBytes LibCall_BuildCommand(VCMCommand command, std::uint8_t reserved, std::uint8_t argument, ByteView payload);

// The request for an ACL's authentication method is the context's handle.
VCMStatus LibReq_GetAclAuthMethod_GetSize(const VCMContext* context, std::size_t* outSize);
VCMStatus LibReq_GetAclAuthMethod_Serialize(const VCMContext* context, MutableByteView outBuffer, std::size_t* outSize);
VCMStatus LibReq_GetAclAuthMethod_Deserialize(ByteView buffer, VCMHandle* handle);
