#include "VCMLib/VCMLib.h"

#include "VCMLib/Origin.h"
#include "VCMLib/Transport.h"
#include "common/RecordCursor.h"

using namespace vcm;

namespace {

VCMContextRef rebuildContext(ByteView externalForm, std::string_view function) {
    VCM_REQUIRE_ELSE(externalForm.data(), "externalForm", nullptr);
    VCM_REQUIRE_ELSE(externalForm.size() == sizeof(VCMHandle), "dataLength == sizeof(VCMHandle)", nullptr);
    constexpr std::size_t replySize = wordSize + 1;
    SecureBytes reply(replySize);
    if (frontCommands().send(VCMCommand::contextCreateWithExternalForm, externalForm, reply)) return nullptr;
    VCM_REQUIRE_ELSE(reply.size() == replySize, "outSize == sizeof(uint32_t) + sizeof(uint8_t)", nullptr);
    setLogLevel(function, reply.back());
    if (wordAt(reply, 0) == 0) return nullptr;
    auto context = std::make_unique<VCMContext>();
    RecordReader(externalForm).read(context->handle);
    return context;
}

VCMStatus externalize(const VCMContext* context, const VCMDataCallback& processExternalForm) {
    VCM_REQUIRE_GIVEN(context);
    VCM_REQUIRE_GIVEN(processExternalForm);
    return frontCommands().send(VCMCommand::contextGetExternalForm, context->handle);
}

}  // namespace

VCMStatus VCMContextCreate(VCMContextRef* context) {
    const Trace trace(__func__);
    std::uint8_t logLevel = 0;
    const VCMStatus status =
        frontCommands().createContext(context, &logLevel, "outSize == sizeof(VCMHandle) + sizeof(uint8_t)");
    if (status == kVCMErrorSuccess) {
        setLogLevel(__func__, logLevel);
    } else {
        updateLogLevel();
    }
    return trace.leave(status);
}

VCMContextRef VCMContextCreateWithExternalForm(ByteView externalForm) {
    const Trace trace(__func__);
    VCMContextRef context = rebuildContext(externalForm, __func__);
    if (!context) updateLogLevel();
    return trace.leave(std::move(context));
}

void VCMContextGetExternalForm(const VCMContext* context, const VCMDataCallback& processExternalForm) {
    traced(__func__, [&] {
        const VCMStatus status = externalize(context, processExternalForm);
        if (processExternalForm) processExternalForm(status == kVCMErrorSuccess ? context->handle : ByteView{});
    });
}

VCMStatus VCMContextDelete(VCMContextRef& context, VCMDestroy destroy) {
    return traced(__func__, [&] { return frontCommands().deleteContext(context, destroy); });
}

VCMStatus VCMContextContainsCredentialType(const VCMContext* context, std::uint32_t type) {
    return traced(__func__, [&] { return VCMContextContainsCredentialTypeEx(context, type, kVCMScopeAny); });
}

VCMStatus VCMContextContainsCredentialTypeEx(const VCMContext* context, std::uint32_t type, VCMScope scope) {
    return traced(__func__, [&] {
        return frontCommands().containsKind(VCMCommand::containsCredentialType, context, type, scope);
    });
}

void VCMGetAclAuthMethod(const VCMContext* context, const VCMOutcomeCallback& processAuthMethod) {
    traced(__func__, [&] { LibCall_VCMGetAclAuthMethod_Block(drivexTransport, nullptr, context, processAuthMethod); });
}

VCMStatus VCMSetEnvironmentVariable(std::uint32_t variable, ByteView data) {
    return traced(__func__,
                  [&] { return LibCall_VCMSetEnvironmentVariable(drivexTransport, nullptr, variable, data); });
}

VCMStatus VCMGetEnvironmentVariable(std::uint32_t variable, const VCMDataCallback& processVariable) {
    return traced(__func__, [&] {
        return LibCall_VCMGetEnvironmentVariable_Block(drivexTransport, nullptr, variable, processVariable);
    });
}

VCMStatus VCMKernelControl(std::uint32_t code, ByteView data, const VCMDataCallback& processReply) {
    return traced(__func__,
                  [&] { return LibCall_VCMKernelControl_Block(drivexTransport, nullptr, code, data, processReply); });
}

void VCMGlobalContextCredentialGetProperty(std::uint32_t type, std::uint32_t property,
                                           const VCMOutcomeCallback& processProperty) {
    traced(__func__, [&] {
        LibCall_VCMGlobalContextCredentialGetProperty_Block(drivexTransport, nullptr, type, property, processProperty);
    });
}

VCMStatus VCMPing() {
    return traced(__func__, [] { return LibCall_VCMPing(drivexTransport); });
}
