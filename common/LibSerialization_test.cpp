#include <gtest/gtest.h>

#include "common/AllocationWatch.h"
#include "common/LibCallProperties.h"
#include "common/uncalled/CredentialLists.h"
#include "keystore-client/uncalled/DeviceCommands.h"
#include "keystore-client/uncalled/EncodeList.h"
#include "keystore-client/uncalled/VolumeKeyCodecs.h"
#include "platform/keystore/RecordingService.h"

namespace {

const VCMHandle handle{1, 2, 3};
const std::string handleHex = toHex(handle);
const VCMParameters parameters{{0, {}}, {3, {0xaa}}};
const std::string parametersHex =
    "02000000"
    "0000000000000000"
    "0300000001000000aa";

const VCMVerifyPolicy policy{handle, "p", true, 5, parameters};
const VCMVerifyAclConstraint constraint{handle, {0xc1}, {0x0b}, false, 5, parameters};
const VCMProcessAcl acl{{}, {0xac}, {0x0b}, 5, parameters};
const VCMRequirement leaf{
    .type = kVCMRequirementTypePassphraseEntered, .state = 1, .priority = 2, .data = {9, 0, 0, 0}};
const VCMRequirement both{.type = kVCMRequirementTypeAnd, .subrequirements = {leaf, leaf}};
const VCMRequirement oneOf{.type = kVCMRequirementTypeKofN, .k = 1, .subrequirements = {both, leaf}};
constexpr VCMCommand withOperation = VCMCommand::verifyAclConstraintForOperation;

template <class... Arguments>
Bytes serialized(auto serialize, const Arguments&... arguments) {
    Bytes buffer(4096);
    std::size_t size = 0;
    EXPECT_EQ(serialize(arguments..., buffer, &size), kVCMErrorSuccess);
    buffer.resize(size);
    return buffer;
}

template <class... Arguments>
std::size_t sizeOf(auto getSize, const Arguments&... arguments) {
    std::size_t size = 0;
    EXPECT_EQ(getSize(arguments..., &size), kVCMErrorSuccess);
    return size;
}

VCMCredentialList someCredentials() {
    VCMCredentialList list;
    for (std::uint32_t type : {2, 4, 9}) list.push_back(std::make_unique<VCMCredential>(type));
    return list;
}

struct Records : testing::Test, drivex::RecordingProgram {
    void expectRefusal(std::string_view check, const std::function<VCMStatus()>& call) {
        log->clear();
        run([&] { EXPECT_EQ(call(), kVCMErrorBadParameter) << check; });
        EXPECT_TRUE(log->contains("VCM: CheckFailed: " + std::string(check) + " (value: 0x0),  file: ")) << log->text();
    }

    Bytes room = Bytes(4096);
    std::size_t size = 0;
    VCMRequirementRef requirement;
    VCMCredentialRef credential;
    ByteView data;
};

TEST_F(Records, QuestionsHaveTheirLayoutAndReadBack) {
    const Bytes policyBytes = serialized(SerializeVerifyPolicy, policy);
    EXPECT_EQ(toHex(policyBytes), handleHex +
                                      "7000"
                                      "01"
                                      "05000000" +
                                      parametersHex);
    EXPECT_EQ(sizeOf(GetSerializedVerifyPolicySize, policy), policyBytes.size());
    VCMVerifyPolicy policyRead;
    EXPECT_EQ(DeserializeVerifyPolicy(policyBytes, policyRead), kVCMErrorSuccess);
    EXPECT_EQ(policyRead, policy);

    EXPECT_EQ(toHex(serialized(SerializeVerifyAclConstraint, VCMCommand::verifyAclConstraint, constraint)),
              handleHex +
                  "01000000c1"
                  "00"
                  "05000000" +
                  parametersHex);
    const Bytes constraintBytes = serialized(SerializeVerifyAclConstraint, withOperation, constraint);
    EXPECT_EQ(sizeOf(GetSerializedVerifyAclConstraintSize, withOperation, constraint), constraintBytes.size());
    VCMVerifyAclConstraint constraintRead;
    EXPECT_EQ(DeserializeVerifyAclConstraint(withOperation, constraintBytes, constraintRead), kVCMErrorSuccess);
    EXPECT_EQ(constraintRead, constraint);

    const Bytes aclBytes = serialized(SerializeProcessAcl, acl);
    EXPECT_EQ(toHex(aclBytes), std::string(32, '0') +
                                   "01000000ac"
                                   "010000000b"
                                   "05000000" +
                                   parametersHex);
    EXPECT_EQ(sizeOf(GetSerializedProcessAclSize, acl), aclBytes.size() + 4);
    VCMProcessAcl aclRead;
    EXPECT_EQ(DeserializeProcessAcl(aclBytes, aclRead), kVCMErrorSuccess);
    EXPECT_EQ(aclRead, acl);

    const VCMGetContextProperty property{handle, 7};
    VCMGetContextProperty propertyRead;
    EXPECT_EQ(DeserializeGetContextProperty(serialized(SerializeGetContextProperty, property), propertyRead), 0);
    EXPECT_EQ(propertyRead, property);
}

TEST_F(Records, QuestionsKeepTheirLimits) {
    const auto write = [&](VCMVerifyPolicy record) {
        return [this, record] { return SerializeVerifyPolicy(record, room, &size); };
    };
    expectRefusal("policyLength <= 128", write({.policyId = std::string(129, 'p')}));
    expectRefusal("parametersCount <= 10", write({.parameters = VCMParameters(11)}));
    expectRefusal("0", write({.parameters = {{8, {}}}}));
    expectRefusal("param->parameterDataLength && (param->parameterDataLength <= 1000)",
                  write({.parameters = {{3, SecureBytes(1001)}}}));
    expectRefusal("*outSize >= requiredSize",
                  [&] { return SerializeVerifyPolicy(policy, MutableByteView(room).first(43), &size); });

    VCMVerifyPolicy policyRead;
    VCMProcessAcl aclRead;
    expectRefusal("(size - offset) >= (policyLength + 1)",
                  [&] { return DeserializeVerifyPolicy(Bytes(20, 'p'), policyRead); });
    expectRefusal("(size - offset) >= tmpAclLength", [&] { return DeserializeProcessAcl(Bytes(20, 0xff), aclRead); });
}

TEST_F(Records, RequirementTreesCarryTheirReferenceLengthsAndReadBack) {
    const std::string leafHex =
        "02000000010000000200000004000000"
        "09000000";
    EXPECT_EQ(toHex(serialized(SerializeRequirement, &both)),
              "04000000000000000000000014000000"
              "02000000" +
                  leafHex + leafHex);

    Bytes bytes = serialized(SerializeRequirement, &oneOf);
    EXPECT_EQ(toHex(ByteView(bytes).first(24)),
              "07000000000000000000000018000000"
              "0100000002000000");
    bytes.push_back(0);
    ASSERT_EQ(DeserializeRequirement(bytes, &requirement, &size), kVCMErrorSuccess);
    EXPECT_EQ(*requirement, oneOf);
    EXPECT_EQ(size, sizeOf(GetSerializedRequirementSize, &oneOf));
}

TEST_F(Records, BadRequirementsAreRefused) {
    const auto read = [&](Bytes bytes) {
        return [this, bytes] { return DeserializeRequirement(bytes, &requirement, &size); };
    };
    const Bytes bytes = serialized(SerializeRequirement, &oneOf);
    expectRefusal("size >= sizeof(VCMRequirement)", read(Bytes(15)));
    expectRefusal("0", read(Bytes(16)));
    expectRefusal("size >= reqSize", read({bytes.begin(), bytes.begin() + 16}));
    expectRefusal("size >= reqSize", read({bytes.begin(), bytes.begin() + 39}));

    VCMRequirement deep = leaf;
    for (int depth = 0; depth < kVCMRequirementDepthMax; ++depth) {
        deep = {.type = kVCMRequirementTypeOr, .subrequirements = {deep}};
    }
    expectRefusal("depth <= kVCMRequirementDepthMax", read(serialized(SerializeRequirement, &deep)));
    EXPECT_FALSE(requirement);
}

TEST_F(Records, ARequirementHasOnlyThePropertiesThatItsDataCovers) {
    const auto listed = [](std::uint32_t type, std::size_t dataSize) {
        const VCMRequirement requirement{.type = type, .data = SecureBytes(dataSize)};
        std::string text;
        for (const auto& [property, data] : vcm::listedProperties(requirement)) {
            text += std::to_string(property) + ":" + std::to_string(data.size()) + " ";
        }
        return text;
    };
    EXPECT_EQ(listed(kVCMRequirementTypeBiometryMatched, 68), "1:4 2:4 3:4 100:4 300:16 302:16 301:32 ");
    EXPECT_EQ(listed(kVCMRequirementTypeBiometryMatched, 35), "1:4 2:4 3:4 100:4 300:16 ");
    EXPECT_EQ(listed(kVCMRequirementTypeUserOutputDisplayed, 32), "1:4 2:4 3:4 ");

    const VCMRequirement bare{.type = kVCMRequirementTypePassphraseEntered};
    EXPECT_EQ(LibCall_VCMRequirementGetPropertyData(&bare, 200, &data), kVCMErrorBadParameter);
    ASSERT_EQ(LibCall_VCMRequirementGetPropertyData(&oneOf, 700, &data), kVCMErrorSuccess);
    EXPECT_EQ(toHex(data), "01000000");
    expectRefusal("requirement->type == kVCMRequirementTypeKofN",
                  [&] { return LibCall_VCMRequirementGetPropertyData(&leaf, 700, &data); });
}

TEST_F(Records, CredentialPropertiesLieAtTheirOffsets) {
    struct Case {
        std::uint32_t type, property;
        std::size_t offset, size;
        bool identifies;
    };
    const Case cases[] = {
        {4, 5, 12, 4, true},     {1, 100, 44, 16, true},  {3, 100, 104, 16, true}, {9, 100, 40, 16, true},
        {9, 101, 32, 4, false},  {10, 101, 32, 4, false}, {1, 102, 36, 4, false},  {2, 200, 40, 128, true},
        {2, 201, 32, 4, true},   {2, 5, 12, 4, false},    {3, 300, 36, 16, false}, {3, 301, 68, 32, false},
        {3, 302, 52, 16, false}, {7, 400, 32, 32, true},  {7, 401, 64, 24, true},  {10, 501, 36, 16, true},
        {10, 502, 52, 16, true}, {12, 601, 32, 4, true},  {12, 602, 36, 4, true}};
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        const VCMCredential fresh(c.type);
        ASSERT_EQ(CopyCredential(&fresh, &credential), kVCMErrorSuccess);
        EXPECT_EQ(LibCall_VCMCredentialSetProperty(credential.get(), c.property, Bytes(c.size + 1)), -3);
        ASSERT_EQ(LibCall_VCMCredentialSetProperty(credential.get(), c.property, Bytes(c.size, 7)), 0);
        ASSERT_EQ(LibCall_VCMCredentialGetPropertyData(credential.get(), c.property, &data), 0);
        EXPECT_EQ(data.data(), credential->record().data() + c.offset);
        EXPECT_EQ(toHex(data), toHex(Bytes(c.size, 7)));
        if (c.property == 100 || c.property == 200) {
            EXPECT_EQ(wordAt(credential->record(), c.offset - 4), c.size);
        }
        bool equal = false;
        ASSERT_EQ(CompareCredentials(&fresh, credential.get(), &equal), kVCMErrorSuccess);
        EXPECT_EQ(equal, !c.identifies);
    }

    VCMCredential unlock(kVCMCredentialTypeKinvaleUnlock);
    EXPECT_EQ(toHex(unlock.record().first(32)), "090000000100000000000000ffffffff" + std::string(24, '0') + "18000000");
    ASSERT_EQ(LibCall_VCMCredentialGetPropertyData(&unlock, 100, &data), kVCMErrorSuccess);
    EXPECT_EQ(data.data(), nullptr);
    expectRefusal("0", [&] { return LibCall_VCMCredentialSetProperty(&unlock, 3, Bytes(4)); });
    expectRefusal("0", [&] { return LibCall_VCMCredentialCreate(13, &credential); });
}

TEST_F(Records, CredentialsTravelAloneInListsAndWithAScope) {
    VCMCredentialList list;
    ASSERT_EQ(DeserializeCredentialList(serialized(SerializeCredentialList, someCredentials()), &list), 0);
    ASSERT_EQ(list.size(), 3u);
    expectRefusal("credCount <= 1000", [&] { return DeserializeCredentialList(*fromHex("e9030000"), &list); });

    const VCMCredential* unlock = list[2].get();
    const Bytes record = serialized(SerializeAddCredential, nullptr, unlock, kVCMScopeGlobal);
    EXPECT_EQ(toHex(record), std::string(32, '0') + toHex(unlock->record()) + "02000000");
    VCMHandle handleRead = handle;
    VCMScope scope{};
    ASSERT_EQ(DeserializeRemoveCredential(record, &handleRead, &credential, &scope), kVCMErrorSuccess);
    EXPECT_EQ(std::tuple(handleRead, credential->type(), scope), std::tuple(VCMHandle{}, 9u, kVCMScopeGlobal));
    expectRefusal("handle || scope == kVCMScopeGlobal",
                  [&] { return SerializeAddCredential(nullptr, unlock, kVCMScopeContext, room, &size); });

    Bytes passphrase = serialized(SerializeCredential, list[0].get());
    passphrase[36] = 129;
    ASSERT_EQ(DeserializeCredential(passphrase, &credential, &size), kVCMErrorSuccess);
    bool equal = false;
    expectRefusal("dataLength <= 128",
                  [&] { return LibCall_VCMCredentialGetPropertyData(credential.get(), 200, &data); });
    expectRefusal("dataLength <= 128", [&] { return CompareCredentials(credential.get(), credential.get(), &equal); });
    passphrase[28] = 4;
    expectRefusal("dataLength == sizeof(VCMCredentialDataPassphraseEntered)",
                  [&] { return DeserializeCredential(passphrase, &credential, &size); });
}

// Reads all that the readers hand out, so that the sanitizers see a view that is too long.
// Answers whether any reader took the input.
bool readWithEveryReader(ByteView input) {
    int accepted = 0;
    const auto took = [&](int status) { return status == 0 && ++accepted; };
    std::size_t size = 0;
    ByteView data;

    VCMVerifyPolicy policy;
    VCMVerifyAclConstraint constraint;
    VCMProcessAcl acl;
    took(DeserializeVerifyPolicy(input, policy));
    took(DeserializeVerifyAclConstraint(withOperation, input, constraint));
    took(DeserializeVerifyAclConstraint(VCMCommand::verifyAclConstraint, input, constraint));
    took(DeserializeProcessAcl(input, acl));

    VCMRequirementRef requirement;
    if (took(DeserializeRequirement(input, &requirement, &size))) {
        EXPECT_EQ(sizeOf(GetSerializedRequirementSize, requirement.get()), size);
        for (const auto& property : vcm::listedProperties(*requirement)) toHex(property.data);
    }
    VCMCredentialList list;
    took(DeserializeCredentialList(input, &list));
    VCMHandle handle;
    VCMScope scope;
    VCMCredentialRef credential;
    if (took(DeserializeAddCredential(input, &handle, &credential, &scope))) {
        if (LibCall_VCMCredentialGetPropertyData(credential.get(), 200, &data) == 0) toHex(data);
    }

    vkx_device_state device;
    vkx_qm_blob_state blob;
    EncodeList merged;
    took(decode_extended_state(input, &device));
    took(decode_qm_blob_state(input, &blob));
    encode_list_merge_dict(merged, input);
    if (const auto set = der_decode_any(input)) {
        der_array_iterate(set->content, [](ByteView element) {
            std::uint64_t number = 0;
            decode_implicit_uint64(der::Tag::integer, &number, element);
            return !toHex(element).empty();
        });
    }
    return accepted > 0;
}

// A tree of requirements is some times larger in memory than it is written. Tables of wanted keys and lines for the log
// do not grow with the input.
void expectReadWithinBounds(ByteView input) {
    constexpr std::size_t growthMax = 10, fixedSizeMax = 1024;
    EXPECT_LE(largestAllocationOf([&] { readWithEveryReader(input); }), growthMax * input.size() + fixedSizeMax)
        << toHex(input);
}

TEST(HostileRecords, NoTruncationOrChangeMakesAReaderLeaveItsInputOrAllocateMuchMore) {
    EncodeList entries;
    for (DerKey key : {"kid", "id", "sr"}) encode_list_add_data(entries, key, Bytes(8, 1));
    encode_list_add_number(entries, "f", 0x400);
    encode_list_add_data(entries, "long", Bytes(130, 0xff));
    SecureBytes dictionary;
    encode_list_dict(entries, &dictionary);
    const VCMCredential passphrase(kVCMCredentialTypePassphraseEntered);

    const Bytes records[] = {serialized(SerializeVerifyPolicy, policy),
                             serialized(SerializeVerifyAclConstraint, withOperation, constraint),
                             serialized(SerializeProcessAcl, acl),
                             serialized(SerializeRequirement, &oneOf),
                             serialized(SerializeCredentialList, someCredentials()),
                             serialized(SerializeAddCredential, &handle, &passphrase, kVCMScopeContext),
                             {dictionary.begin(), dictionary.end()}};
    Random random(1);
    for (const Bytes& record : records) {
        EXPECT_TRUE(readWithEveryReader(record));
        for (auto end = record.begin(); end != record.end(); ++end) expectReadWithinBounds(Bytes(record.begin(), end));
        for (int round = 0; round < 500; ++round) {
            Bytes changed = record;
            for (int count = 0; count <= round % 3; ++count) changed[random.below(changed.size())] = random.number();
            expectReadWithinBounds(changed);
        }
    }
}

}  // namespace
