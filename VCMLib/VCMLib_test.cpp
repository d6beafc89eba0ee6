#include "VCMLib/VCMLib.h"

#include <gtest/gtest.h>

#include "common/uncalled/LibCallContext.h"
#include "platform/keystore/RecordingService.h"

namespace {

Bytes hex(std::string_view text) { return *fromHex(text); }

constexpr VCMStatus refused = drivex::status::notPermitted;
const std::string handleHex = "11" + std::string(30, '0'), noHandleHex(32, '0');
const std::string leafHex =
    "01000000020000000300000004000000"
    "09000000";

struct AccessControl : testing::Test, drivex::RecordingProgram {
    AccessControl() { addService(vcm::serviceName); }

    // The commands since the last look, each as its number and its payload.
    std::vector<std::string> commands() {
        std::vector<std::string> lines;
        for (const auto& call : std::exchange(service->seen, {})) {
            if (call.selector != vcm::commandMethod) continue;
            const std::string input = toHex(call.input);
            EXPECT_EQ(input.substr(0, 8) + input.substr(10, 6), "44524353000000");
            lines.push_back(std::to_string(call.input[4]) + " " + input.substr(16));
        }
        return lines;
    }

    VCMContextRef context = std::unique_ptr<VCMContext>(new VCMContext{VCMHandle{0x11}});
};

TEST_F(AccessControl, EachOperationSendsItsCommandAndReportsTheStatus) {
    const VCMContext* c = context.get();
    const VCMCredential credential(4);
    const std::string credentialHex = toHex(credential.record());
    const Bytes data{0xaa};
    VCMStatus reported = 0;
    const VCMOutcomeCallback outcome = [&](VCMStatus status, ByteView bytes) {
        reported = status;
        EXPECT_EQ(bytes.data(), nullptr);
    };
    const VCMVerificationCallback verdict = [&](VCMStatus status, bool, const VCMRequirement*) { reported = status; };
    const auto never = [](auto...) { ADD_FAILURE() << "called after a failure"; };

    struct Case {
        std::function<VCMStatus()> call;
        std::string sent;
    };
#define CASE(call, sent)           \
    {                              \
        [&] { return call; }, sent \
    }
    const Case cases[] = {
        CASE(VCMContextContainsCredentialType(c, 9), "4 " + handleHex + "0900000000000000"),
        CASE(VCMContextContainsPassphraseCredentialWithPurpose(c, 7, kVCMScopeGlobal),
             "13 " + handleHex + "0700000002000000"),
        CASE(VCMContextAddCredential(c, &credential), "5 " + handleHex + credentialHex + "01000000"),
        CASE(VCMContextRemoveCredentialsByValue(c, &credential), "6 " + handleHex + credentialHex + "01000000"),
        CASE(VCMContextReplacePassphraseCredentialsWithScope(nullptr, &credential, kVCMScopeGlobal),
             "15 " + noHandleHex + credentialHex + "02000000"),
        CASE(VCMContextRemoveCredentialsByType(c, 9), "9 " + handleHex + "0900000001000000"),
        CASE(VCMContextRemovePassphraseCredentialsByPurposeAndScope(nullptr, 7, kVCMScopeGlobal),
             "16 " + noHandleHex + "0700000002000000"),
        CASE(VCMContextVerifyPolicy(c, "p", never), "3 " + handleHex +
                                                        "700000"
                                                        "0000000000000000"),
        CASE(VCMContextVerifyPolicyWithPreflight(c, "p", true, never), "3 " + handleHex +
                                                                           "700001"
                                                                           "0000000000000000"),
        CASE((VCMContextVerifyAclConstraint(c, data, true, {}, 5, verdict), reported), "11 " + handleHex +
                                                                                           "01000000aa"
                                                                                           "01"
                                                                                           "0500000000000000"),
        CASE((VCMContextVerifyAclConstraintForOperation(c, data, {}, false, {}, 5, verdict), reported),
             "32 " + handleHex +
                 "01000000aa"
                 "00000000"
                 "00"
                 "0500000000000000"),
        CASE(VCMParseAclAndCopyConstraintCharacteristics(data, outcome),
             "20 " + noHandleHex + "01000000aa" + std::string(24, '0')),
        CASE((VCMGetAclAuthMethod(c, outcome), reported), "31 " + handleHex),
        CASE(VCMSetEnvironmentVariable(7, data), "24 07000000aa"),
        CASE(VCMGetEnvironmentVariable(7, never), "25 07000000"),
        CASE(VCMKernelControl(7, {}, never), "26 07000000"),
        CASE((VCMGlobalContextCredentialGetProperty(9, 100, outcome), reported), "27 0900000064000000"),
        CASE(VCMPing(), "29 "),
    };
#undef CASE
    service->result = refused;
    for (const Case& each : cases) {
        reported = 0;
        run([&] { EXPECT_EQ(each.call(), refused) << each.sent; });
        EXPECT_EQ(commands(), std::vector{each.sent});
    }
    EXPECT_EQ(service->opened, 1);
}

TEST_F(AccessControl, BadArgumentsSendNothing) {
    const VCMCredential credential(4);
    run([&] {
        EXPECT_EQ(VCMContextAddCredential(nullptr, &credential), kVCMErrorBadParameter);
        EXPECT_EQ(VCMContextContainsPassphraseCredentialWithPurpose(nullptr, 1, kVCMScopeGlobal),
                  kVCMErrorBadParameter);
        EXPECT_EQ(VCMGlobalContextAddCredential(nullptr), kVCMErrorBadParameter);
        EXPECT_EQ(VCMSetEnvironmentVariable(1, Bytes(65)), kVCMErrorBadParameter);
        EXPECT_EQ(VCMSetEnvironmentVariable(1, asBytes("")), kVCMErrorBadParameter);
        EXPECT_EQ(VCMKernelControl(1, Bytes(257), {}), kVCMErrorBadParameter);
        EXPECT_FALSE(VCMContextCreateWithExternalForm(Bytes(17)));
        VCMContextVerifyAclConstraint(context.get(), Bytes(1), false, {}, 0, {});
        VCMGetAclAuthMethod(context.get(), {});
    });
    EXPECT_TRUE(commands().empty());
    EXPECT_TRUE(log->contains("VCMLib: CheckFailed: context || scope == kVCMScopeGlobal (value: 0x0),  file: common/"));
}

TEST(AccessControlConnection, IsTriedAgainUntilItOpens) {
    drivex::RecordingProgram client;
    client.run([&] {
        EXPECT_EQ(VCMPing(), kVCMErrorUnexpected);
        client.addService(vcm::serviceName);
        client.service->openStatus = refused;
        EXPECT_EQ(VCMPing(), refused);
        client.service->openStatus = 0;
        EXPECT_EQ(VCMPing(), kVCMErrorSuccess);
    });
}

TEST_F(AccessControl, CreatingAContextAdoptsTheLogLevel) {
    run([&] {
        VCMContextRef made;
        service->reply = hex(handleHex + "28");
        ASSERT_EQ(VCMContextCreate(&made), kVCMErrorSuccess);
        EXPECT_EQ(made->handle, context->handle);
        EXPECT_EQ(log->text(), "");

        service->reply = hex(handleHex);
        service->scalar = 40;
        EXPECT_EQ(VCMContextCreate(&made), kVCMErrorUnexpected);
        EXPECT_EQ(service->seen.back().selector, vcm::logLevelMethod);
        EXPECT_TRUE(log->contains("VCMLib: VCMContextCreate: returning, err = -5."));
        EXPECT_FALSE(log->contains("called."));

        service->reply = hex("000000001e");
        EXPECT_FALSE(VCMContextCreateWithExternalForm(context->handle));
        EXPECT_TRUE(log->contains("VCMLib: VCMContextCreateWithExternalForm: log level set to 30."));
        EXPECT_TRUE(log->contains("VCMLib: updateLogLevel: called."));
    });
}

TEST_F(AccessControl, AContextSurvivesAFailedDestroy) {
    run([&] {
        service->reply = hex("010000");
        EXPECT_EQ(VCMContextContainsCredentialType(context.get(), 9), kVCMErrorNotFound);
        service->result = refused;
        std::optional<std::size_t> formSize;
        VCMContextGetExternalForm(context.get(), [&](ByteView form) { formSize = form.size(); });
        EXPECT_EQ(formSize, 0u);
        commands();

        EXPECT_EQ(VCMContextDelete(context, VCMDestroy::yes), refused);
        ASSERT_TRUE(context);
        EXPECT_EQ(VCMContextDelete(context, VCMDestroy::no), kVCMErrorSuccess);
        EXPECT_FALSE(context);
        EXPECT_EQ(commands(), std::vector{"2 " + handleHex});
    });
}

TEST_F(AccessControl, AVerificationKeepsTheVerdictOfAReplyThatLacksItsRequirement) {
    using Outcome = std::tuple<VCMStatus, bool, std::uint32_t>;
    const std::pair<std::string, Outcome> cases[] = {{"01000000" + leafHex, {kVCMErrorSuccess, true, 3}},
                                                     {"00000000" + leafHex, {kVCMErrorSuccess, false, 3}},
                                                     {"01000000", {kVCMErrorBadParameter, true, 0}},
                                                     {"010000", {kVCMErrorUnexpected, false, 0}},
                                                     {std::string(2 * 4097, '1'), {kVCMErrorUnexpected, false, 0}}};
    for (const auto& [reply, want] : cases) {
        std::vector<Outcome> outcomes;
        const auto note = [&](VCMStatus status, bool satisfied, const VCMRequirement* requirement) {
            outcomes.emplace_back(status, satisfied, VCMRequirementGetPriority(requirement));
        };
        service->reply = hex(reply);
        run([&] {
            VCMContextVerifyPolicyEx(context.get(), "p", false, {}, 0, note);
            VCMContextVerifyAclConstraint(context.get(), Bytes(1), false, {}, 0, note);
        });
        EXPECT_EQ(outcomes, std::vector(2, want));
    }
}

TEST_F(AccessControl, GlobalOperationsDestroyTheirTemporaryContextAlsoAfterAFailure) {
    service->reply = hex(handleHex + "28");
    service->during = [&](const drivex::Call& call) { service->result = call.input[4] == 1 ? 0 : refused; };
    VCMStatus reported = 0;
    run([&] {
        VCMGlobalContextVerifyPolicy("p", false, {}, [&](VCMStatus status, bool, auto) { reported = status; });
        EXPECT_EQ(VCMGlobalContextRemoveCredentialsByType(9), refused);
    });
    EXPECT_EQ(reported, refused);
    EXPECT_EQ(commands(), (std::vector<std::string>{"1 ", "3 " + handleHex + "700000ffffffff00000000", "2 " + handleHex,
                                                    "1 ", "9 " + handleHex + "0900000002000000", "2 " + handleHex}));
}

TEST_F(AccessControl, RequirementsShowTheirPropertiesAndChildren) {
    const VCMRequirement leaf{.type = kVCMRequirementTypePassphraseEntered, .data = {9, 0, 0, 0}};
    const VCMRequirement tree{.type = kVCMRequirementTypeKofN, .k = 2, .subrequirements = {leaf, leaf, leaf}};
    std::string seen;
    run([&] {
        VCMRequirementGetProperties(&tree, [&](std::uint32_t property, ByteView) { seen += std::to_string(property); });
        VCMRequirementGetSubrequirements(&tree, [&](const VCMRequirement* child) {
            VCMRequirementGetProperty(child, 200, [&](ByteView data) { seen += " " + toHex(data); });
        });
    });
    EXPECT_EQ(seen, "123700 09000000 09000000 09000000");
}

TEST(LibCall, UsesTheCallersTransportAndPrintsOnlyFailures) {
    std::vector<std::pair<void*, VCMCommand>> sent;
    Bytes reply = hex(handleHex + "1e");
    VCMStatus result = kVCMErrorSuccess;
    const VCMTransport transport = [&](void* context, VCMCommand command, std::uint8_t, ByteView,
                                       MutableByteView output, std::size_t* outputLength) {
        sent.emplace_back(context, command);
        if (outputLength) *outputLength = std::ranges::copy(reply, output.begin()).out - output.begin();
        return result;
    };
    testing::internal::CaptureStdout();
    VCMContextRef context;
    std::uint8_t level = 0;
    EXPECT_EQ(LibCall_VCMContextCreate(transport, &context, &level), kVCMErrorSuccess);
    EXPECT_EQ(level, 30);

    reply = hex("01000000" + leafHex);
    bool satisfied = false;
    VCMRequirementRef requirement;
    LibCall_VCMContextVerifyPolicyAndCopyRequirementEx(transport, context.get(), "p", false, {}, 0, &satisfied,
                                                       &requirement);
    EXPECT_TRUE(satisfied);
    EXPECT_TRUE(requirement);
    std::string handed;
    LibCall_VCMGetEnvironmentVariable_Block(transport, &level, 1, [&](ByteView data) { handed = toHex(data); });
    EXPECT_EQ(handed, toHex(reply));
    EXPECT_EQ(sent.back(), std::pair(static_cast<void*>(&level), VCMCommand::getEnvironmentVariable));

    result = kVCMErrorNotFound;
    LibCall_VCMKernelControl_Block(transport, nullptr, 1, Bytes(256), {});
    LibCall_VCMKernDoubleClickNotify({});
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "VCM: LibCall_VCMKernelControl: returning, err = -7.\n"
              "VCM: LibCall_VCMKernelControl_Block: returning, err = -7.\n"
              "VCM: LibCall_VCMKernDoubleClickNotify: returning, err = -3.\n");
}

}  // namespace
