#include "keystore-client/uncalled/Configuration.h"

#include <gtest/gtest.h>

#include "keystore-client/uncalled/PrederivedKeys.h"
#include "platform/keystore/RecordingService.h"

using namespace vkx;

namespace {

// Its service hands back the configuration that was set last.
struct Configuration : testing::Test, drivex::RecordingProgram {
    Configuration() {
        addService(serviceName);
        service->during = [this](const drivex::Call& call) {
            if (call.scalars.size() < 3) return;
            const auto* address = reinterpret_cast<const std::uint8_t*>(call.scalars[1]);
            byAddress = {address, address + call.scalars[2]};
            if (call.selector == static_cast<std::uint32_t>(Selector::setConfiguration)) service->reply = byAddress;
        };
    }
    std::string stored(DerKey key) const { return toHex(der_dict_get_data(key, service->reply).value()); }

    Bytes byAddress;
};

TEST_F(Configuration, OnlySettableKeysGoOutAndOnlyReadableOnesComeBack) {
    Dictionary read;
    run([&] {
        const Dictionary wanted{
            {"GracePeriod", 300}, {"UserUUID", Bytes{1}}, {"BindKEKToKB", Bytes{2}}, {"ConfigFlags", 4}};
        EXPECT_EQ(vkx_set_configuration(0, asBytes("pw"), wanted), status::success);
        EXPECT_EQ(vkx_get_configuration(0, &read), status::success);
    });
    EXPECT_EQ(stored("p") + stored("bk"), "707702");
    EXPECT_EQ(read, (Dictionary{{"GracePeriod", 300}, {"UserUUID", Bytes{1}}}));
}

TEST_F(Configuration, AReplyThatIsNoDictionaryIsAnError) {
    run([&] {
        Dictionary read;
        for (const auto& [reply, result] : {std::pair{"", status::success}, {"3105300301", status::ioError}}) {
            service->reply = *fromHex(reply);
            EXPECT_EQ(vkx_get_configuration(0, &read), result) << reply;
        }
    });
}

TEST_F(Configuration, NothingIsSentForAWrongKindOrWithoutASettableKey) {
    const Dictionary cases[] = {{{"GracePeriod", "5"}},
                                {{"GracePeriod", 1.5}},
                                {{"GracePeriod", true}},
                                {{"GracePeriod", 5}, {"UserUUID", 5}},
                                {{"ConfigFlags", 1}}};
    for (const Dictionary& refused : cases) {
        run([&] { EXPECT_EQ(vkx_set_configuration(0, asBytes("pw"), refused), status::badArgument); });
    }
    EXPECT_TRUE(byAddress.empty());
}

TEST_F(Configuration, APrederivedKeyIsPbkdf2OfThePasscode) {
    // RFC 7914, section 11.
    const vkx_prederived context{.iterations = 1, .salt = toBytes("salt"), .type = vkx_prederived_type_fast};
    run([&] { EXPECT_EQ(vkx_prederived_unlock_keybag(0, asBytes("passwd"), &context), status::success); });
    EXPECT_EQ(toHex(byAddress), "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc");
}

TEST_F(Configuration, APrederivedKeyIsStoredFoundAgainAndChanged) {
    run([&] {
        vkx_prederived_ref context;
        EXPECT_FALSE(vkx_prederived_is_enabled(0, &context));
        EXPECT_EQ(vkx_prederived_create(0, asBytes("old"), 3, nullptr), -1);
        ASSERT_EQ(vkx_prederived_create(0, asBytes("old"), vkx_prederived_type_fast, nullptr), 0);
        const std::string oldKey = stored("pdp"), oldSalt = stored("pdps");

        ASSERT_TRUE(vkx_prederived_is_enabled(0, &context));
        EXPECT_EQ(context->iterations, 1000u);
        EXPECT_EQ(vkx_prederived_unlock_keybag(0, asBytes("old"), context.get()), status::success);
        EXPECT_EQ(toHex(byAddress), oldKey);

        service->result = status::notAuthenticated;
        EXPECT_EQ(vkx_prederived_change_secret(0, asBytes("old"), asBytes("new"), &context), -1);
        EXPECT_EQ(toHex(context->salt), oldSalt);

        service->result = status::success;
        ASSERT_EQ(vkx_prederived_change_secret(0, asBytes("old"), asBytes("new"), &context), 0);
        EXPECT_EQ(stored("p"), oldKey);
        EXPECT_NE(stored("pdps"), oldSalt);
        EXPECT_EQ(stored("pdps"), toHex(context->salt));
    });
}

}  // namespace
