#include "common/LibCallBlock.h"

#include "common/Origin.h"

using vcm::Commands;

namespace {

constexpr std::size_t replyCapacity = 256, variableCapacity = 64;

ByteView absentIfEmpty(ByteView reply) { return reply.empty() ? ByteView{} : reply; }

void report(const VCMOutcomeCallback& callback, VCMStatus status, ByteView reply) {
    if (callback) callback(status, status == kVCMErrorSuccess ? absentIfEmpty(reply) : ByteView{});
}

}  // namespace

void LibCall_VCMGetAclAuthMethod_Block(const VCMTransport& transport, void* transportContext, const VCMContext* context,
                                       const VCMOutcomeCallback& processAuthMethod) {
    SecureBytes reply(replyCapacity);
    const auto ask = [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(transport);
        VCM_REQUIRE_GIVEN(context);
        VCM_REQUIRE_GIVEN(processAuthMethod);
        SecureBytes request(sizeof(VCMHandle));
        std::size_t size = 0;
        VCM_TRY(LibReq_GetAclAuthMethod_Serialize(context, request, &size));
        return Commands(origin, transport, transportContext).send(VCMCommand::getAclAuthMethod, request, reply);
    };
    const VCMStatus status = ask();
    report(processAuthMethod, status, reply);
}

VCMStatus LibCall_VCMGetEnvironmentVariable_Block(const VCMTransport& transport, void* transportContext,
                                                  std::uint32_t variable, const VCMDataCallback& processVariable) {
    SecureBytes reply(variableCapacity);
    const auto ask = [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(processVariable);
        SecureBytes input;
        appendWord(input, variable);
        return Commands(origin, transport, transportContext).send(VCMCommand::getEnvironmentVariable, input, reply);
    };
    const VCMStatus status = ask();
    if (status == kVCMErrorSuccess) processVariable(absentIfEmpty(reply));
    return vcm::printFailure(__func__, status);
}

VCMStatus LibCall_VCMKernelControl_Block(const VCMTransport& transport, void* transportContext, std::uint32_t code,
                                         ByteView data, const VCMDataCallback& processReply) {
    const auto ask = [&]() -> VCMStatus {
        SecureBytes reply(replyCapacity);
        std::size_t size = 0;
        VCM_TRY(LibCall_VCMKernelControl(transport, transportContext, code, data, reply, &size));
        VCM_REQUIRE_ELSE(size <= reply.size(), "outSize <= outCapacity", kVCMErrorUnexpected);
        if (processReply) processReply(absentIfEmpty(ByteView(reply).first(size)));
        return kVCMErrorSuccess;
    };
    return vcm::printFailure(__func__, ask());
}

void LibCall_VCMGlobalContextCredentialGetProperty_Block(const VCMTransport& transport, void* transportContext,
                                                         std::uint32_t type, std::uint32_t property,
                                                         const VCMOutcomeCallback& processProperty) {
    SecureBytes input, reply(replyCapacity);
    appendWord(input, type);
    appendWord(input, property);
    const VCMStatus status =
        Commands(origin, transport, transportContext).send(VCMCommand::globalCredentialGetProperty, input, reply);
    report(processProperty, status, reply);
}
