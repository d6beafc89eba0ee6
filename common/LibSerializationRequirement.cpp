#include "common/LibSerializationRequirement.h"

#include "common/Checks.h"
#include "common/Origin.h"
#include "common/RecordCursor.h"

using vcm::RecordReader;
using vcm::RecordWriter;

namespace {

constexpr std::uint32_t requirementTypeMax = 16;
constexpr std::size_t requirementHeaderSize = 4 * wordSize;

// The data length in a composite's header counts one reference of this size for each subrequirement.
constexpr std::size_t referenceSize = 8;

bool isKnownType(std::uint32_t type) { return type >= 1 && type <= requirementTypeMax; }

// What stands between a composite's header and its subrequirements.
std::size_t countsSize(const VCMRequirement& composite) {
    return composite.type == kVCMRequirementTypeKofN ? 2 * wordSize : wordSize;
}

void write(RecordWriter& writer, const VCMRequirement& requirement) {
    writer.word(requirement.type).word(requirement.state).word(requirement.priority);
    if (!requirement.isComposite()) {
        writer.counted(requirement.data);
        return;
    }
    const std::size_t count = requirement.subrequirements.size();
    writer.word(countsSize(requirement) + referenceSize * count);
    if (requirement.type == kVCMRequirementTypeKofN) writer.word(requirement.k);
    writer.word(count);
    for (const VCMRequirement& subrequirement : requirement.subrequirements) write(writer, subrequirement);
}

VCMStatus read(RecordReader& reader, VCMRequirement& requirement, int depth) {
    VCM_REQUIRE(depth <= kVCMRequirementDepthMax, "depth <= kVCMRequirementDepthMax");
    std::uint32_t dataLength = 0;
    VCM_REQUIRE(reader.read(requirement.type) && reader.read(requirement.state) && reader.read(requirement.priority) &&
                    reader.read(dataLength),
                "size >= sizeof(VCMRequirement)");
    VCM_REQUIRE(isKnownType(requirement.type), "0");
    if (!requirement.isComposite()) {
        VCM_REQUIRE(reader.read(requirement.data, dataLength), "size >= reqSize");
        return kVCMErrorSuccess;
    }

    std::uint32_t count = 0;
    VCM_REQUIRE((requirement.type != kVCMRequirementTypeKofN || reader.read(requirement.k)) && reader.read(count) &&
                    reader.rest().size() >= referenceSize * count,
                "size >= reqSize");
    for (std::uint32_t index = 0; index < count; ++index) {
        VCM_TRY(read(reader, requirement.subrequirements.emplace_back(), depth + 1));
    }
    return kVCMErrorSuccess;
}

}  // namespace

bool VCMRequirement::isComposite() const {
    return type == kVCMRequirementTypeAnd || type == kVCMRequirementTypeOr || type == kVCMRequirementTypeKofN;
}

VCMStatus GetSerializedRequirementSize(const VCMRequirement* requirement, std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(requirement);
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(isKnownType(requirement->type), "0");
    if (!requirement->isComposite()) {
        *outSize = requirementHeaderSize + requirement->data.size();
        return kVCMErrorSuccess;
    }
    std::size_t total = requirementHeaderSize + countsSize(*requirement);
    for (const VCMRequirement& subrequirement : requirement->subrequirements) {
        std::size_t size = 0;
        VCM_TRY(GetSerializedRequirementSize(&subrequirement, &size));
        total += size;
    }
    *outSize = total;
    return kVCMErrorSuccess;
}

VCMStatus SerializeRequirement(const VCMRequirement* requirement, MutableByteView buffer, std::size_t* bufferSize) {
    VCM_REQUIRE_GIVEN(requirement);
    VCM_REQUIRE(buffer.data(), "buffer");
    VCM_REQUIRE_GIVEN(bufferSize);
    std::size_t size = 0;
    VCM_TRY(GetSerializedRequirementSize(requirement, &size));
    VCM_REQUIRE(size <= buffer.size(), "reqLen <= *bufferSize");
    RecordWriter writer(buffer);
    write(writer, *requirement);
    *bufferSize = writer.written();
    return kVCMErrorSuccess;
}

VCMStatus DeserializeRequirement(ByteView buffer, VCMRequirementRef* requirement, std::size_t* consumedBytes) {
    VCM_REQUIRE(buffer.data(), "buffer");
    VCM_REQUIRE_GIVEN(requirement);
    VCM_REQUIRE_GIVEN(consumedBytes);
    RecordReader reader(buffer);
    auto tree = std::make_unique<VCMRequirement>();
    if (const VCMStatus failure = read(reader, *tree, 1)) return failure;
    *requirement = std::move(tree);
    *consumedBytes = buffer.size() - reader.rest().size();
    return kVCMErrorSuccess;
}
