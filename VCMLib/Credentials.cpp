#include "VCMLib/Origin.h"
#include "VCMLib/Transport.h"
#include "VCMLib/VCMLib.h"

using namespace vcm;

namespace {

VCMStatus withTemporaryContext(const std::function<VCMStatus(const VCMContext*)>& operation) {
    VCMContextRef context;
    VCM_TRY(VCMContextCreate(&context));
    const VCMStatus status = operation(context.get());
    VCMContextDelete(context, VCMDestroy::yes);
    return status;
}

}  // namespace

VCMStatus VCMContextContainsPassphraseCredentialWithPurpose(const VCMContext* context, VCMPassphrasePurpose purpose,
                                                            VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().containsKind(VCMCommand::containsPassphraseCredential, context, purpose, scope);
    });
}

VCMStatus VCMContextAddCredential(const VCMContext* context, const VCMCredential* credential) {
    const Trace entry(__func__);
    return VCMContextAddCredentialWithScope(context, credential, kVCMScopeContext);
}

VCMStatus VCMContextAddCredentialWithScope(const VCMContext* context, const VCMCredential* credential, VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().sendCredential(VCMCommand::addCredential, context, credential, scope);
    });
}

VCMStatus VCMContextRemoveCredentialsByValue(const VCMContext* context, const VCMCredential* credential) {
    const Trace entry(__func__);
    return VCMContextRemoveCredentialsByValueAndScope(context, credential, kVCMScopeContext);
}

VCMStatus VCMContextRemoveCredentialsByValueAndScope(const VCMContext* context, const VCMCredential* credential,
                                                     VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().sendCredential(VCMCommand::removeCredentialsByValue, context, credential, scope);
    });
}

VCMStatus VCMContextReplacePassphraseCredentialsWithScope(const VCMContext* context, const VCMCredential* credential,
                                                          VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().sendCredential(VCMCommand::replacePassphraseCredentials, context, credential, scope);
    });
}

VCMStatus VCMContextRemoveCredentialsByType(const VCMContext* context, std::uint32_t type) {
    const Trace entry(__func__);
    return VCMContextRemoveCredentialsByTypeAndScope(context, type, kVCMScopeContext);
}

VCMStatus VCMContextRemoveCredentialsByTypeAndScope(const VCMContext* context, std::uint32_t type, VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().removeKind(VCMCommand::removeCredentialsByType, context, type, scope);
    });
}

VCMStatus VCMContextRemovePassphraseCredentialsByPurposeAndScope(const VCMContext* context,
                                                                 VCMPassphrasePurpose purpose, VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().removeKind(VCMCommand::removePassphraseCredentials, context, purpose, scope);
    });
}

VCMStatus VCMGlobalContextAddCredential(const VCMCredential* credential) {
    return traced(__func__, [&]() -> VCMStatus {
        VCM_REQUIRE_GIVEN(credential);
        return withTemporaryContext([&](const VCMContext* context) {
            return VCMContextAddCredentialWithScope(context, credential, kVCMScopeGlobal);
        });
    });
}

VCMStatus VCMGlobalContextRemoveCredentialsByType(std::uint32_t type) {
    return traced(__func__, [&] {
        return withTemporaryContext([&](const VCMContext* context) {
            return VCMContextRemoveCredentialsByTypeAndScope(context, type, kVCMScopeGlobal);
        });
    });
}
