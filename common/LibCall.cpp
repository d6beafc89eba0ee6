#include "common/LibCall.h"

#include "common/Origin.h"
#include "common/RecordCursor.h"

using vcm::Commands;
using vcm::printFailure;

namespace {

struct DataRule {
    std::size_t sizeMax;
    std::string_view check;
};
constexpr DataRule variableData{64, "(data && dataLength && dataLength <= 64) || (!data && !dataLength)"};
constexpr DataRule controlData{256, "(data && dataLength && dataLength <= 256) || (!data && !dataLength)"};

VCMStatus sendNumbered(const VCMTransport& transport, void* transportContext, VCMCommand command, std::uint32_t number,
                       ByteView data, const DataRule& rule, MutableByteView output, std::size_t* outputLength) {
    VCM_REQUIRE_GIVEN(transport);
    VCM_REQUIRE(!data.data() == data.empty() && data.size() <= rule.sizeMax, rule.check);
    SecureBytes input;
    appendWord(input, number);
    append(input, data);
    return vcm::checkStep(origin, transport(transportContext, command, 0, input, output, outputLength));
}

}  // namespace

VCMStatus LibCall_VCMSetEnvironmentVariable(const VCMTransport& transport, void* transportContext,
                                            std::uint32_t variable, ByteView data) {
    return printFailure(__func__, sendNumbered(transport, transportContext, VCMCommand::setEnvironmentVariable,
                                               variable, data, variableData, {}, nullptr));
}

VCMStatus LibCall_VCMKernelControl(const VCMTransport& transport, void* transportContext, std::uint32_t code,
                                   ByteView data, MutableByteView output, std::size_t* outputLength) {
    return printFailure(__func__, sendNumbered(transport, transportContext, VCMCommand::kernelControl, code, data,
                                               controlData, output, outputLength));
}

VCMStatus LibCall_VCMPing(const VCMTransport& transport) {
    return printFailure(__func__, Commands(origin, transport).send(VCMCommand::ping, {}));
}

SecureBytes LibCall_BuildCommand(VCMCommand command, std::uint8_t reserved, std::uint8_t argument, ByteView payload) {
    const std::uint8_t fields[] = {static_cast<std::uint8_t>(command), reserved, argument, 0};
    return joined({asBytes(vcm::commandMagic), fields, payload});
}

VCMStatus LibReq_GetAclAuthMethod_GetSize(const VCMContext*, std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(outSize);
    *outSize = sizeof(VCMHandle);
    return kVCMErrorSuccess;
}

VCMStatus LibReq_GetAclAuthMethod_Serialize(const VCMContext* context, MutableByteView outBuffer,
                                            std::size_t* outSize) {
    VCM_REQUIRE(context, "handle");
    VCM_REQUIRE(outBuffer.data(), "outBuffer");
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(outBuffer.size() >= sizeof(VCMHandle), "*outSize >= requiredSize");
    *outSize = vcm::RecordWriter(outBuffer).bytes(context->handle).written();
    return kVCMErrorSuccess;
}

VCMStatus LibReq_GetAclAuthMethod_Deserialize(ByteView buffer, VCMHandle* handle) {
    VCM_REQUIRE(buffer.data(), "buffer");
    VCM_REQUIRE_GIVEN(handle);
    VCM_REQUIRE(vcm::RecordReader(buffer).read(*handle), "size >= sizeof(VCMHandle)");
    return kVCMErrorSuccess;
}
