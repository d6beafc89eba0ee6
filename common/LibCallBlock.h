#pragma once

#include "common/LibCall.h"

// Library calls that hand their reply to a callback before they return. An empty reply has no address, and no reply
// outlives its callback.

using VCMDataCallback = std::function<void(ByteView data)>;                       // called on success only
using VCMOutcomeCallback = std::function<void(VCMStatus status, ByteView data)>;  // called in every case

void LibCall_VCMGetAclAuthMethod_Block(const VCMTransport& transport, void* transportContext, const VCMContext* context,
                                       const VCMOutcomeCallback& processAuthMethod);
VCMStatus LibCall_VCMGetEnvironmentVariable_Block(const VCMTransport& transport, void* transportContext,
                                                  std::uint32_t variable, const VCMDataCallback& processVariable);
VCMStatus LibCall_VCMKernelControl_Block(const VCMTransport& transport, void* transportContext, std::uint32_t code,
                                         ByteView data, const VCMDataCallback& processReply);
void LibCall_VCMGlobalContextCredentialGetProperty_Block(const VCMTransport& transport, void* transportContext,
                                                         std::uint32_t type, std::uint32_t property,
                                                         const VCMOutcomeCallback& processProperty);
