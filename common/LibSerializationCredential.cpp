#include "common/LibSerializationCredential.h"

#include <algorithm>

#include "common/Checks.h"
#include "common/Origin.h"
#include "common/RecordCursor.h"
#include "platform/values/Check.h"

using vcm::RecordReader;
using vcm::RecordWriter;

namespace {

constexpr std::size_t headerSize = VCMCredential::headerSize;
constexpr std::size_t versionOffset = 4, userIdOffset = 12, dataLengthOffset = 28;
constexpr std::uint32_t version = 1, noUser = 0xffffffff;
constexpr std::uint32_t typeMax = kVCMCredentialTypeModuleDenyList;

// The data block of a type. Those that are not listed have none.
struct Layout {
    std::uint32_t type = 0;
    std::size_t dataLength = 0;
    std::string_view check = "dataLength == 0";
    std::size_t identityLength = 0;  // this many bytes at the end of the data tell two credentials apart
};
constexpr Layout layouts[] = {
    {kVCMCredentialTypePasscodeValidated, 28, "dataLength == sizeof(VCMCredentialDataPasscodeValidated)", 16},
    {kVCMCredentialTypePassphraseEntered, 136, "dataLength == sizeof(VCMCredentialDataPassphraseEntered)"},
    {kVCMCredentialTypeBiometryMatched, 88, "dataLength == sizeof(VCMCredentialDataBiometryMatched)", 16},
    {kVCMCredentialTypeUserOutputDisplayed, 56, "dataLength == sizeof(VCMCredentialDataUserOutputDisplayed)", 56},
    {kVCMCredentialTypeKinvaleUnlock, 24, "dataLength == sizeof(VCMCredentialDataKinvaleUnlock)", 16},
    {kVCMCredentialTypePasscodeValidated2, 36, "dataLength == sizeof(VCMCredentialDataPasscodeValidated2)", 32},
    {kVCMCredentialTypeModuleDenyList, 8, "dataLength == sizeof(VCMCredentialDataModuleDenyList)", 8},
};

Layout layoutOf(std::uint32_t type) {
    CHECK(VCMCredential::isKnownType(type));
    const auto listed = std::ranges::find(layouts, type, &Layout::type);
    return listed == std::end(layouts) ? Layout{type} : *listed;
}

}  // namespace

bool VCMCredential::isKnownType(std::uint32_t type) { return type >= 1 && type <= typeMax; }

VCMCredential::VCMCredential(std::uint32_t type) : record_(headerSize + layoutOf(type).dataLength) {
    setWordAt(record_, 0, type);
    setWordAt(record_, versionOffset, version);
    setWordAt(record_, userIdOffset, noUser);
    setWordAt(record_, dataLengthOffset, layoutOf(type).dataLength);
}

ByteView VCMCredential::identity() const { return record().last(layoutOf(type()).identityLength); }

std::optional<ByteView> VCMCredential::passphrase() const {
    const std::size_t length = wordAt(record_, passphraseLengthOffset);
    if (length > passphraseLengthMax) return {};
    return record().subspan(passphraseOffset, length);
}

VCMStatus GetSerializedCredentialSize(const VCMCredential* credential, std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE_GIVEN(outSize);
    *outSize = credential->record().size();
    return kVCMErrorSuccess;
}

VCMStatus SerializeCredential(const VCMCredential* credential, MutableByteView outBuffer, std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE(outBuffer.data(), "outBuffer");
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(credential->record().size() <= outBuffer.size(), "credLen <= *outSize");
    *outSize = RecordWriter(outBuffer).bytes(credential->record()).written();
    return kVCMErrorSuccess;
}

VCMStatus DeserializeCredential(ByteView buffer, VCMCredentialRef* credential, std::size_t* consumedBytes) {
    VCM_REQUIRE(buffer.data(), "buffer");
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE_GIVEN(consumedBytes);
    VCM_REQUIRE(buffer.size() >= headerSize, "size >= sizeof(VCMCredential)");
    const std::uint32_t type = wordAt(buffer, 0);
    VCM_REQUIRE(VCMCredential::isKnownType(type), "0");
    const Layout layout = layoutOf(type);
    VCM_REQUIRE(wordAt(buffer, dataLengthOffset) == layout.dataLength, layout.check);
    const std::size_t size = headerSize + layout.dataLength;
    VCM_REQUIRE(buffer.size() >= size, "size >= credSize");
    *credential = std::make_unique<VCMCredential>(type);
    *consumedBytes = RecordWriter((*credential)->record()).bytes(buffer.first(size)).written();
    return kVCMErrorSuccess;
}

VCMStatus GetSerializedAddCredentialSize(const VCMHandle* handle, const VCMCredential* credential, VCMScope scope,
                                         std::size_t* outSize) {
    VCM_REQUIRE_GIVEN(handle || scope == kVCMScopeGlobal);
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE_GIVEN(outSize);
    *outSize = sizeof(VCMHandle) + credential->record().size() + sizeof(VCMScope);
    return kVCMErrorSuccess;
}

VCMStatus SerializeAddCredential(const VCMHandle* handle, const VCMCredential* credential, VCMScope scope,
                                 MutableByteView outBuffer, std::size_t* outSize) {
    std::size_t requiredSize = 0;
    if (const VCMStatus failure = GetSerializedAddCredentialSize(handle, credential, scope, &requiredSize)) {
        return failure;
    }
    VCM_REQUIRE(outBuffer.data(), "outBuffer");
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(outBuffer.size() >= requiredSize, "*outSize >= requiredSize");
    RecordWriter writer(outBuffer);
    *outSize = writer.bytes(handle ? *handle : VCMHandle{}).bytes(credential->record()).word(scope).written();
    return kVCMErrorSuccess;
}

VCMStatus DeserializeAddCredential(ByteView buffer, VCMHandle* handle, VCMCredentialRef* credential, VCMScope* scope) {
    VCM_REQUIRE(buffer.data(), "buffer");
    VCM_REQUIRE(buffer.size() >= sizeof(VCMHandle) + headerSize + sizeof(VCMScope),
                "size >= sizeof(VCMHandle) + sizeof(VCMCredential) + sizeof(VCMScope)");
    VCM_REQUIRE_GIVEN(handle);
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE_GIVEN(scope);
    VCMCredentialRef read;
    std::size_t consumed = 0;
    VCM_TRY(DeserializeCredential(buffer.subspan(sizeof(VCMHandle)), &read, &consumed));
    const std::size_t offset = sizeof(VCMHandle) + consumed;
    VCM_REQUIRE(buffer.size() - offset >= sizeof(VCMScope), "size - offset >= sizeof(VCMScope)");
    RecordReader(buffer).read(*handle);
    *credential = std::move(read);
    *scope = static_cast<VCMScope>(wordAt(buffer, offset));
    return kVCMErrorSuccess;
}
