#include "messaging/agents/Remoulder/Remoulder.h"

#include <gtest/gtest.h>

#include "platform/chatter/transfers/TranscodeClient.h"
#include "platform/chatterbase/Folders.h"
#include "platform/chatterbase/RemoulderMessages.h"
#include "platform/conversion/FakeConverter.h"
#include "platform/media/ImageCodec.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(Remoulder, APictureThatTakesLongToConvertHoldsUpTheNextForHalfAMinute) {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    phone.publishInEachProgram<MediaConversionManager>(std::make_shared<FakeConverter>(1h));
    phone.install(builtManifest(remoulder::serviceName), startRemoulder);

    const Path files = smsFolder(phone.device) / "Attachments", previews = messagesCacheFolder(phone.device);
    *makeFolders(files);
    *replaceFile(files / "slow.heic", *fromHex("00000008667479700000001469737065000000000000001e00000014"));
    *replaceFile(files / "next.png", *encodeImage(Image::blank(3, 3), ImageFormat::png));

    std::vector<std::string> ended;
    TestProgram& app = phone.client({.identifier = "app", .entitlements = {{remoulder::entitlement, true}}});
    app.run([&] {
        for (const std::string name : {"slow.heic", "next.png"})
            app.keep(std::make_unique<Subscription>(transcodeClient::makePreview(
                files / name, previews / (name + ".jpeg"),
                [&ended, name](const Result<void>& made) { ended.push_back(name + (made ? " made" : " failed")); })));
    });
    world.advance(29s);
    EXPECT_EQ(ended, std::vector<std::string>());
    world.advance(2s);
    EXPECT_EQ(ended, (std::vector<std::string>{"slow.heic failed", "next.png made"}));
}

}  // namespace
