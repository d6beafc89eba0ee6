#include "common/LibSerializationPolicy.h"

#include <algorithm>
#include <utility>

#include "common/Checks.h"
#include "common/Origin.h"
#include "common/RecordCursor.h"

using vcm::RecordReader;
using vcm::RecordWriter;

namespace {

constexpr std::size_t parametersMax = 10, policyLengthMax = 128;
constexpr std::size_t handleSize = sizeof(VCMHandle), flagSize = 1;
constexpr std::size_t ageAndCountSize = 2 * wordSize;

constexpr std::string_view handleFits = "(size - offset) >= sizeof(VCMHandle)";
constexpr std::string_view wordFits = "(size - offset) >= sizeof(uint32_t)";
constexpr std::string_view flagFits = "(size - offset) >= sizeof(uint8_t)";

struct LengthRule {
    std::size_t min, max;
    std::string_view check;
};
constexpr LengthRule lengthRuleByType[] = {
    {0, 0, "!param->parameterDataLength"},
    {4, 4, "param->parameterDataLength == sizeof(int32_t)"},
    {16, 16, "param->parameterDataLength == 16"},
    {1, 1000, "param->parameterDataLength && (param->parameterDataLength <= 1000)"},
    {4, 4, "param->parameterDataLength == sizeof(uid_t)"},
    {4, 4, "param->parameterDataLength == sizeof(int32_t)"},
    {16, 16, "param->parameterDataLength == 16"},
    {16, 16, "param->parameterDataLength == 16"},
};

bool fitsWord(std::size_t size) { return std::in_range<std::uint32_t>(size); }

bool carriesOperation(VCMCommand command) { return command == VCMCommand::verifyAclConstraintForOperation; }

// The name ends at its first zero byte.
std::string_view policyName(const VCMVerifyPolicy& record) { return record.policyId.c_str(); }

VCMStatus addParameters(const VCMParameters& parameters, std::size_t& size) {
    std::size_t length = 0;
    if (const VCMStatus failure = getLengthOfParameters(parameters, &length)) {
        vcm::checkFailed(origin, "err == kVCMErrorSuccess", failure);
        return failure;
    }
    size += length;
    return kVCMErrorSuccess;
}

VCMStatus checkOutput(const VCMParameters& parameters, MutableByteView outBuffer, const std::size_t* outSize) {
    VCM_REQUIRE(parameters.size() <= parametersMax, "parametersCount <= 10");
    VCM_REQUIRE(outBuffer.data(), "outBuffer");
    VCM_REQUIRE_GIVEN(outSize);
    return kVCMErrorSuccess;
}

// The three verification records all end in the age and the parameters. Answers the size of the whole.
std::size_t writeTail(RecordWriter& writer, const auto& record) {
    writer.word(record.maxGlobalCredentialAge).word(record.parameters.size());
    for (const VCMParameter& parameter : record.parameters) {
        writer.word(parameter.type).counted(parameter.parameterData);
    }
    return writer.written();
}

template <class Record>
VCMStatus readTail(RecordReader& reader, Record read, Record& out) {
    std::uint32_t count = 0;
    VCM_REQUIRE(reader.read(read.maxGlobalCredentialAge) && reader.read(count), wordFits);
    VCM_REQUIRE(count <= parametersMax, "paramsCount <= 10");
    read.parameters.resize(count);
    for (VCMParameter& parameter : read.parameters) {
        std::uint32_t length = 0;
        VCM_REQUIRE(reader.read(parameter.type) && reader.read(length),
                    "(size - offset) >= sizeof(VCMParameterType) + sizeof(uint32_t)");
        VCM_REQUIRE(reader.read(parameter.parameterData, length), "(size - offset) >= params[i].parameterDataLength");
        VCM_TRY(checkParameter(&parameter));
    }
    out = std::move(read);
    return kVCMErrorSuccess;
}

bool readCounted(RecordReader& reader, SecureBytes& field, std::string_view fieldFits) {
    std::uint32_t length = 0;
    VCM_REQUIRE_ELSE(reader.read(length), wordFits, false);
    VCM_REQUIRE_ELSE(reader.read(field, length), fieldFits, false);
    return true;
}

}  // namespace

VCMStatus checkParameter(const VCMParameter* param) {
    VCM_REQUIRE_GIVEN(param);
    VCM_REQUIRE(param->type < std::size(lengthRuleByType), "0");
    const LengthRule& rule = lengthRuleByType[param->type];
    VCM_REQUIRE(param->parameterData.size() >= rule.min && param->parameterData.size() <= rule.max, rule.check);
    return kVCMErrorSuccess;
}

VCMStatus getLengthOfParameters(const VCMParameters& parameters, std::size_t* paramsLength) {
    VCM_REQUIRE_GIVEN(paramsLength);
    std::size_t total = 0;
    for (const VCMParameter& parameter : parameters) {
        VCM_TRY(checkParameter(&parameter));
        total += 2 * wordSize + parameter.parameterData.size();
    }
    VCM_REQUIRE(fitsWord(total), "parametersLength + param->parameterDataLength > parametersLength");
    *paramsLength = total;
    return kVCMErrorSuccess;
}

VCMStatus GetSerializedVerifyPolicySize(const VCMVerifyPolicy& record, std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(policyName(record).size() <= policyLengthMax, "policyLength <= 128");
    std::size_t size = handleSize + policyName(record).size() + 1 + flagSize + ageAndCountSize;
    if (const VCMStatus failure = addParameters(record.parameters, size)) return failure;
    VCM_REQUIRE(fitsWord(size),
                "sizeof(VCMHandle) + policyLength + 1 + sizeof(uint8_t) + sizeof(uint32_t) + sizeof(uint32_t) + "
                "parametersLength > parametersLength");
    *outSize = size;
    return kVCMErrorSuccess;
}

VCMStatus SerializeVerifyPolicy(const VCMVerifyPolicy& record, MutableByteView outBuffer, std::size_t* outSize) {
    if (const VCMStatus failure = checkOutput(record.parameters, outBuffer, outSize)) return failure;
    std::size_t requiredSize = 0;
    VCM_TRY(GetSerializedVerifyPolicySize(record, &requiredSize));
    VCM_REQUIRE(outBuffer.size() >= requiredSize, "*outSize >= requiredSize");
    RecordWriter writer(outBuffer);
    writer.bytes(record.handle).bytes(asBytes(policyName(record))).bytes(Bytes{0}).flag(record.preflight);
    *outSize = writeTail(writer, record);
    return kVCMErrorSuccess;
}

VCMStatus DeserializeVerifyPolicy(ByteView buffer, VCMVerifyPolicy& record) {
    VCM_REQUIRE(buffer.data(), "buffer");
    RecordReader reader(buffer);
    VCMVerifyPolicy read;
    VCM_REQUIRE(reader.read(read.handle), handleFits);
    const std::size_t policyLength = std::ranges::find(reader.rest(), 0) - reader.rest().begin();
    VCM_REQUIRE(policyLength <= policyLengthMax, "(policyLength <= 128)");
    ByteView policy;
    VCM_REQUIRE(reader.read(policy, policyLength + 1), "(size - offset) >= (policyLength + 1)");
    read.policyId = asText(policy.first(policyLength));
    VCM_REQUIRE(reader.read(read.preflight), flagFits);
    return readTail(reader, std::move(read), record);
}

VCMStatus GetSerializedVerifyAclConstraintSize(VCMCommand command, const VCMVerifyAclConstraint& record,
                                               std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(record.parameters.size() <= parametersMax, "parametersCount <= 10");
    std::size_t size = handleSize + wordSize + record.aclConstraint.size() + flagSize + ageAndCountSize;
    VCM_REQUIRE(fitsWord(size), "!__builtin_add_overflow((dynamicLength), (aclConstraintLength), (&dynamicLength))");
    if (const VCMStatus failure = addParameters(record.parameters, size)) return failure;
    VCM_REQUIRE(fitsWord(size), "!__builtin_add_overflow((dynamicLength), (parametersLength), (&dynamicLength))");
    if (carriesOperation(command)) size += wordSize + record.operation.size();
    VCM_REQUIRE(fitsWord(size), "!__builtin_add_overflow((dynamicLength), (operationLength), (&dynamicLength))");
    *outSize = size;
    return kVCMErrorSuccess;
}

VCMStatus SerializeVerifyAclConstraint(VCMCommand command, const VCMVerifyAclConstraint& record,
                                       MutableByteView outBuffer, std::size_t* outSize) {
    if (const VCMStatus failure = checkOutput(record.parameters, outBuffer, outSize)) return failure;
    std::size_t requiredSize = 0;
    VCM_TRY(GetSerializedVerifyAclConstraintSize(command, record, &requiredSize));
    VCM_REQUIRE(outBuffer.size() >= requiredSize, "*outSize >= requiredSize");
    RecordWriter writer(outBuffer);
    writer.bytes(record.handle).counted(record.aclConstraint);
    if (carriesOperation(command)) writer.counted(record.operation);
    *outSize = writeTail(writer.flag(record.preflight), record);
    return kVCMErrorSuccess;
}

VCMStatus DeserializeVerifyAclConstraint(VCMCommand command, ByteView buffer, VCMVerifyAclConstraint& record) {
    VCM_REQUIRE(buffer.data(), "buffer");
    RecordReader reader(buffer);
    VCMVerifyAclConstraint read;
    VCM_REQUIRE(reader.read(read.handle), handleFits);
    if (!readCounted(reader, read.aclConstraint, "(size - offset) >= constraintLength") ||
        (carriesOperation(command) && !readCounted(reader, read.operation, "(size - offset) >= opLength"))) {
        return kVCMErrorBadParameter;
    }
    VCM_REQUIRE(reader.read(read.preflight), flagFits);
    return readTail(reader, std::move(read), record);
}

VCMStatus GetSerializedProcessAclSize(const VCMProcessAcl& record, std::size_t* outSize) {
    VCM_REQUIRE(!record.acl.empty(), "acl && aclLength");
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(record.parameters.size() <= parametersMax, "parametersCount <= 10");
    std::size_t size =
        handleSize + sizeof(std::uint64_t) + record.acl.size() + wordSize + record.operation.size() + ageAndCountSize;
    if (const VCMStatus failure = addParameters(record.parameters, size)) return failure;
    VCM_REQUIRE(fitsWord(size),
                "sizeof(VCMHandle) + sizeof(uint64_t) + sizeof(uint32_t) + operationLength + sizeof(uint32_t) + "
                "sizeof(uint32_t) > operationLength && sizeof(VCMHandle) + sizeof(uint64_t) + aclLength + "
                "sizeof(uint32_t) + operationLength + sizeof(uint32_t) + sizeof(uint32_t) > aclLength && "
                "sizeof(VCMHandle) + sizeof(uint64_t) + aclLength + sizeof(uint32_t) + operationLength + "
                "sizeof(uint32_t) + sizeof(uint32_t) + parametersLength > parametersLength");
    *outSize = size;
    return kVCMErrorSuccess;
}

VCMStatus SerializeProcessAcl(const VCMProcessAcl& record, MutableByteView outBuffer, std::size_t* outSize) {
    VCM_REQUIRE(!record.acl.empty(), "acl && aclLength");
    if (const VCMStatus failure = checkOutput(record.parameters, outBuffer, outSize)) return failure;
    std::size_t requiredSize = 0;
    VCM_TRY(GetSerializedProcessAclSize(record, &requiredSize));
    VCM_REQUIRE(outBuffer.size() >= requiredSize, "*outSize >= requiredSize");
    RecordWriter writer(outBuffer);
    *outSize = writeTail(writer.bytes(record.handle).counted(record.acl).counted(record.operation), record);
    return kVCMErrorSuccess;
}

VCMStatus DeserializeProcessAcl(ByteView buffer, VCMProcessAcl& record) {
    VCM_REQUIRE(buffer.data(), "buffer");
    RecordReader reader(buffer);
    VCMProcessAcl read;
    VCM_REQUIRE(reader.read(read.handle), handleFits);
    if (!readCounted(reader, read.acl, "(size - offset) >= tmpAclLength") ||
        !readCounted(reader, read.operation, "(size - offset) >= opLen")) {
        return kVCMErrorBadParameter;
    }
    return readTail(reader, std::move(read), record);
}

VCMStatus GetSerializedGetContextPropertySize(const VCMGetContextProperty&, std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(outSize);
    *outSize = handleSize + wordSize;
    return kVCMErrorSuccess;
}

VCMStatus SerializeGetContextProperty(const VCMGetContextProperty& record, MutableByteView outBuffer,
                                      std::size_t* outSize) {
    if (const VCMStatus failure = checkOutput({}, outBuffer, outSize)) return failure;
    VCM_REQUIRE(outBuffer.size() >= handleSize + wordSize, "*outSize >= requiredSize");
    *outSize = RecordWriter(outBuffer).bytes(record.handle).word(record.property).written();
    return kVCMErrorSuccess;
}

VCMStatus DeserializeGetContextProperty(ByteView buffer, VCMGetContextProperty& record) {
    VCM_REQUIRE(buffer.data(), "buffer");
    RecordReader reader(buffer);
    VCMGetContextProperty read;
    VCM_REQUIRE(reader.read(read.handle), handleFits);
    VCM_REQUIRE(reader.read(read.property), "(size - offset) >= sizeof(VCMContextProperty)");
    record = read;
    return kVCMErrorSuccess;
}
