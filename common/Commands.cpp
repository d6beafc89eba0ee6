#include "common/Commands.h"

#include "common/RecordCursor.h"

namespace vcm {
namespace {

SecureBytes kindInput(const VCMContext* context, std::uint32_t kind, VCMScope scope) {
    SecureBytes input = secureCopy(context ? context->handle : VCMHandle{});
    appendWord(input, kind);
    appendWord(input, scope);
    return input;
}

}  // namespace

Commands::Commands(Origin origin, VCMTransport transport, void* transportContext)
    : origin(origin), transport_(std::move(transport)), transportContext_(transportContext) {}

VCMStatus Commands::send(VCMCommand command, ByteView input) const {
    VCM_REQUIRE(transport_, "transport");
    return checkStep(origin, transport_(transportContext_, command, 0, input, {}, nullptr));
}

VCMStatus Commands::send(VCMCommand command, ByteView input, SecureBytes& reply) const {
    VCM_REQUIRE(transport_, "transport");
    std::size_t size = 0;
    VCM_TRY(transport_(transportContext_, command, 0, input, reply, &size));
    VCM_REQUIRE_ELSE(size <= reply.size(), "outSize <= outCapacity", kVCMErrorUnexpected);
    reply.resize(size);
    return kVCMErrorSuccess;
}

VCMStatus Commands::createContext(VCMContextRef* context, std::uint8_t* logLevel,
                                  std::string_view replySizeCheck) const {
    VCM_REQUIRE_GIVEN(context);
    constexpr std::size_t replySize = sizeof(VCMHandle) + sizeof *logLevel;
    SecureBytes reply(replySize);
    if (const VCMStatus failure = send(VCMCommand::contextCreate, {}, reply)) return failure;
    VCM_REQUIRE_ELSE(reply.size() == replySize, replySizeCheck, kVCMErrorUnexpected);
    *context = std::make_unique<VCMContext>();
    RecordReader(reply).read((*context)->handle);
    if (logLevel) *logLevel = reply.back();
    return kVCMErrorSuccess;
}

VCMStatus Commands::deleteContext(VCMContextRef& context, VCMDestroy destroy) const {
    VCM_REQUIRE(transport_, "transport");
    VCM_REQUIRE_GIVEN(context);
    if (destroy == VCMDestroy::yes) {
        if (const VCMStatus failure = send(VCMCommand::contextDestroy, context->handle)) return failure;
    }
    context.reset();
    return kVCMErrorSuccess;
}

VCMStatus Commands::sendCredential(VCMCommand command, const VCMContext* context, const VCMCredential* credential,
                                   VCMScope scope) const {
    VCM_REQUIRE_GIVEN(context || scope == kVCMScopeGlobal);
    VCM_REQUIRE_GIVEN(credential);
    const VCMHandle* handle = context ? &context->handle : nullptr;
    std::size_t size = 0;
    VCM_TRY(GetSerializedAddCredentialSize(handle, credential, scope, &size));
    SecureBytes input(size);
    VCM_TRY(SerializeAddCredential(handle, credential, scope, input, &size));
    return send(command, input);
}

VCMStatus Commands::removeKind(VCMCommand command, const VCMContext* context, std::uint32_t kind,
                               VCMScope scope) const {
    VCM_REQUIRE_GIVEN(context || scope == kVCMScopeGlobal);
    return send(command, kindInput(context, kind, scope));
}

VCMStatus Commands::containsKind(VCMCommand command, const VCMContext* context, std::uint32_t kind,
                                 VCMScope scope) const {
    VCM_REQUIRE_GIVEN(context);
    SecureBytes reply(wordSize);
    if (const VCMStatus failure = send(command, kindInput(context, kind, scope), reply)) return failure;
    return reply.size() == wordSize && wordAt(reply, 0) != 0 ? kVCMErrorSuccess : kVCMErrorNotFound;
}

VCMStatus Commands::verifyPolicy(const VCMContext* context, const char* policyId, bool preflight,
                                 std::uint32_t maxGlobalCredentialAge, const VCMParameters& parameters,
                                 bool* policySatisfied, VCMRequirementRef* requirement) const {
    VCM_REQUIRE_GIVEN(context);
    VCM_REQUIRE_GIVEN(policyId);
    VCM_REQUIRE_GIVEN(policySatisfied);
    const VCMVerifyPolicy record{context->handle, policyId, preflight, maxGlobalCredentialAge, parameters};
    std::size_t size = 0;
    VCM_TRY(GetSerializedVerifyPolicySize(record, &size));
    SecureBytes input(size);
    VCM_TRY(SerializeVerifyPolicy(record, input, &size));
    return verify(VCMCommand::verifyPolicy, input, *policySatisfied, requirement);
}

VCMStatus Commands::verify(VCMCommand command, ByteView record, bool& satisfied, VCMRequirementRef* requirement) const {
    SecureBytes reply(largeReplyCapacity);
    if (const VCMStatus failure = send(command, record, reply)) return failure;
    VCM_REQUIRE_ELSE(reply.size() >= wordSize, "reqBufferSize >= sizeof(uint32_t)", kVCMErrorUnexpected);
    satisfied = wordAt(reply, 0) != 0;
    std::size_t consumed = 0;
    if (requirement) VCM_TRY(DeserializeRequirement(ByteView(reply).subspan(wordSize), requirement, &consumed));
    return kVCMErrorSuccess;
}

}  // namespace vcm
