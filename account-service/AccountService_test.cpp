#include "account-service/AccountService.h"

#include <gtest/gtest.h>

#include "platform/crypto/CertificateAuthority.h"
#include "platform/keychain/Keychain.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(AccountService, KeepsTheLatestHundredValidCertificatesAndDeniesNoneThatItCannotRead) {
    TestWorld world;
    TestDevice& home = world.addDevice();
    home.run([&] {
        const AccountDirectory directory(home.device);
        *directory.set(*AccountHolder::with("ann@example.com", {}, {}), "open sesame");
        const AccountHolder ann = *directory.named("ann@example.com");
        const AccountService service(home.device, AccountAuthority::found(world.engine.wallTime()));
        const std::string token = *directory.token(ann, "com.velmar.pnq.authagent.auth");
        AccountRequest request{.name = "createCertificate"};
        request.headers.add("X-Velmar-PNQ-Token", toBase64(toBytes(ann.altQSID + ":" + token)));
        request.body = {{"csr", makeSigningRequest(PrivateKey::generate(), ann.commonName())}};

        const SettingsFile stored(home.device.folder / "certificates.plist", WhenDamaged::startAfresh);
        std::vector<Dictionary> issued;
        const auto countAfter = [&](int requests) {
            for (int number = 0; number < requests; ++number)
                issued.push_back(service.answer(request).body.get("certificate", Dictionary()));
            return stored.read().get(ann.altQSID, Array()).size();
        };
        EXPECT_EQ(countAfter(3), 3u);
        EXPECT_EQ(countAfter(99), 100u);
        for (const auto& [number, status] : {std::pair(1, "failed"), {2, "issued"}}) {
            const AccountAnswer fetched = service.answer({"fetchCertificate", request.headers, issued.at(number)});
            EXPECT_EQ(fetched.body.get("certificate", Dictionary()).get("status", ""), status);
        }
        world.engine.setWallTime(world.engine.wallTime().plusSeconds(10'000 * Date::secondsPerDay));
        EXPECT_EQ(countAfter(1), 1u);

        // A device deletes a certificate that the server does not know.
        request.name = "getMyInfo";
        EXPECT_EQ(service.answer(request).status, httpStatus::ok);
        for (const char* name : {"certificates.plist", "accounts.plist"}) {
            remove(home.folder / name);
            create_directories(home.folder / name);
            EXPECT_EQ(service.answer(request).status, httpStatus::internalError) << name;
            remove(home.folder / name);
        }
    });
}

TEST(AccountAuthority, IsFoundedAnewOnlyWhenThatWasCutShort) {
    TestWorld world;
    TestDevice& home = world.addDevice();
    home.run([&] {
        const auto anchor = [&] { return AccountAuthority::in(home.device)->anchor.pem(); };
        const std::string first = anchor();
        EXPECT_EQ(anchor(), first);
        *Keychain(home.device).removeToken("authority", "server");
        EXPECT_NE(anchor(), first);
    });
}

TEST(AccountAuthority, KnowsThatNobodyTrustsWhatAWrongClockHasFounded) {
    const Date now{1.8e9};
    constexpr double year = 365 * Date::secondsPerDay;
    for (const auto& [yearsAhead, trusted] : {std::pair(0, true), {-5, true}, {1, false}, {-40, false}})
        EXPECT_EQ(AccountAuthority::found(now.plusSeconds(yearsAhead * year)).check(now).error() == Error(), trusted)
            << yearsAhead;
}

}  // namespace
