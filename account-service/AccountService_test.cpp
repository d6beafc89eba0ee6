#include "account-service/AccountService.h"

#include <gtest/gtest.h>

#include "platform/crypto/CertificateAuthority.h"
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
        const auto countAfter = [&](int requests) {
            for (int number = 0; number < requests; ++number) EXPECT_EQ(service.answer(request).status, httpStatus::ok);
            return stored.read().get(ann.altQSID, Array()).size();
        };
        EXPECT_EQ(countAfter(3), 3u);
        EXPECT_EQ(countAfter(99), 100u);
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

}  // namespace
