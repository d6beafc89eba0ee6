#include "common/uncalled/CredentialLists.h"

#include <algorithm>

#include "common/Checks.h"
#include "common/Origin.h"

namespace {
constexpr std::size_t listCountMax = 1000;
}

VCMStatus CopyCredential(const VCMCredential* credential, VCMCredentialRef* copy) {
    VCM_REQUIRE_GIVEN(credential);
    VCM_REQUIRE_GIVEN(copy);
    *copy = std::make_unique<VCMCredential>(*credential);
    return kVCMErrorSuccess;
}

VCMStatus CompareCredentials(const VCMCredential* credential1, const VCMCredential* credential2, bool* equal) {
    VCM_REQUIRE_GIVEN(credential1);
    VCM_REQUIRE_GIVEN(credential2);
    VCM_REQUIRE_GIVEN(equal);
    const ByteView a = credential1->record(), b = credential2->record();
    if (credential1->type() != credential2->type()) {
        *equal = false;
    } else if (credential1->type() == kVCMCredentialTypePassphraseEntered) {
        const auto first = credential1->passphrase(), second = credential2->passphrase();
        VCM_REQUIRE(first && second, "dataLength <= 128");
        const bool samePurpose = wordAt(a, VCMCredential::headerSize) == wordAt(b, VCMCredential::headerSize);
        *equal = samePurpose && _isNullOrEqualMem2(*first, *second);
    } else {
        *equal = _isNullOrEqualMem2(a.first(VCMCredential::headerSize), b.first(VCMCredential::headerSize)) &&
                 _isNullOrEqualMem2(credential1->identity(), credential2->identity());
    }
    return kVCMErrorSuccess;
}

bool _isNullOrEqualMem2(ByteView a, ByteView b) { return !a.data() == !b.data() && std::ranges::equal(a, b); }

VCMStatus SerializeCredentialList(const VCMCredentialList& list, MutableByteView outBuffer, std::size_t* outSize) {
    VCM_REQUIRE(outBuffer.data(), "outBuffer");
    VCM_REQUIRE_GIVEN(outSize);
    VCM_REQUIRE(outBuffer.size() >= wordSize, "*outSize >= sizeof(uint32_t)");
    setWordAt(outBuffer, 0, list.size());
    std::size_t offset = wordSize;
    for (const VCMCredentialRef& credential : list) {
        VCM_REQUIRE(credential, "credentialList[i]");
        std::size_t written = 0;
        VCM_TRY(SerializeCredential(credential.get(), outBuffer.subspan(offset), &written));
        offset += written;
    }
    *outSize = offset;
    return kVCMErrorSuccess;
}

VCMStatus DeserializeCredentialList(ByteView buffer, VCMCredentialList* credentialList) {
    VCM_REQUIRE(buffer.data(), "buffer");
    VCM_REQUIRE_GIVEN(credentialList);
    VCM_REQUIRE(buffer.size() >= wordSize, "size >= sizeof(uint32_t)");
    const std::size_t count = wordAt(buffer, 0);
    VCM_REQUIRE(count <= listCountMax, "credCount <= 1000");
    VCMCredentialList list;
    for (std::size_t offset = wordSize, consumed = 0; list.size() < count; offset += consumed) {
        VCM_TRY(DeserializeCredential(buffer.subspan(offset), &list.emplace_back(), &consumed));
    }
    *credentialList = std::move(list);
    return kVCMErrorSuccess;
}
