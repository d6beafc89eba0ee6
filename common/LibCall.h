#pragma once

#include "common/Commands.h"
#include "common/LibCallProperties.h"

// The library's operations over a transport of the caller's. They keep no state and open no connection. One that
// fails prints its name and status to standard output.

// Data is absent, or 1 to 64 bytes for a variable and 1 to 256 for a control.
VCMStatus LibCall_VCMSetEnvironmentVariable(const VCMTransport& transport, void* transportContext,
                                            std::uint32_t variable, ByteView data);
VCMStatus LibCall_VCMKernelControl(const VCMTransport& transport, void* transportContext, std::uint32_t code,
                                   ByteView data, MutableByteView output, std::size_t* outputLength);
VCMStatus LibCall_VCMPing(const VCMTransport& transport);

// A command as the credential manager takes it: the header, then the payload.
SecureBytes LibCall_BuildCommand(VCMCommand command, std::uint8_t reserved, std::uint8_t argument, ByteView payload);

// The request for an ACL's authentication method is the context's handle.
VCMStatus LibReq_GetAclAuthMethod_GetSize(const VCMContext* context, std::size_t* outSize);
VCMStatus LibReq_GetAclAuthMethod_Serialize(const VCMContext* context, MutableByteView outBuffer, std::size_t* outSize);
VCMStatus LibReq_GetAclAuthMethod_Deserialize(ByteView buffer, VCMHandle* handle);
