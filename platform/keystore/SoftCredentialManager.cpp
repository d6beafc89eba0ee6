#include "platform/keystore/SoftCredentialManager.h"

#include "platform/keystore/SoftStatus.h"

namespace status = drivex::status;

drivex::Status SoftCredentialManager::call(drivex::Call& call) {
    if (call.selector == vcm::logLevelMethod) return call.replyScalar(vcm::defaultLogLevel);
    if (call.selector != vcm::commandMethod) return status::unsupported;
    if (call.input.size() < vcm::commandHeaderSize || !asText(call.input).starts_with(vcm::commandMagic)) {
        return status::badArgument;
    }
    const auto command = static_cast<VCMCommand>(call.input[vcm::commandMagic.size()]);
    SecureBytes reply;
    const drivex::Status refusal = statusOf(perform(command, call.input.subspan(vcm::commandHeaderSize), reply));
    return refusal ? refusal : call.reply(reply);
}

Result<void> SoftCredentialManager::perform(VCMCommand command, ByteView payload, SecureBytes& reply) const {
    switch (command) {
        case VCMCommand::contextCreate:
            reply = secureCopy(TRY(contexts_.create()));
            reply.push_back(vcm::defaultLogLevel);
            return {};
        case VCMCommand::contextCreateWithExternalForm:
            appendWord(reply, contexts_.exists(payload));
            reply.push_back(vcm::defaultLogLevel);
            return {};
        case VCMCommand::contextGetExternalForm: return requireContext(payload);
        case VCMCommand::contextDestroy: TRY(requireContext(payload)); return contexts_.destroy(payload);
        case VCMCommand::containsCredentialType: {
            TRY(require(payload.size() == sizeof(VCMHandle) + 2 * wordSize, status::badArgument));
            const ByteView handle = payload.first(sizeof(VCMHandle));
            const std::uint32_t type = wordAt(payload, handle.size()),
                                scope = wordAt(payload, handle.size() + wordSize);
            TRY(requireContext(handle));
            appendWord(reply, scope != kVCMScopeGlobal && contexts_.holdsCredential(handle, type));
            return {};
        }
        default: return statusError(status::unsupported);
    }
}

Result<void> SoftCredentialManager::requireContext(ByteView handle) const {
    return require(contexts_.exists(handle), status::notFound);
}
