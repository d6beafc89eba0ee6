/*
 * Checks where a product's pictures come from, how long they stay, and which address a plastic
 * card gets. A fake downloader records each address and answers at once, yet completions still
 * arrive through the main queue, so the tests let the world settle before they look. The fixture
 * turns what a completion receives into a short text to compare.
 */
#include "wallet/ticketra/TKQProductPictures.h"

#include <gtest/gtest.h>

#include "platform/media/ImageCodec.h"
#include "platform/testing/TestWorld.h"

namespace {

// Answers each address with a picture, as something that is no web server would.
struct FakeDownloader final : WalletFileDownloader {
    void downloadFromUrl(std::optional<std::string> url, Completion completion) override {
        asked.push_back(url.value_or("none"));
        // No status is set, which the code under test must accept. Without an address the answer
        // has no data, which stands for a failed download.
        completion(url ? Answer{*encodeImage(Image::blank(2, 2), ImageFormat::png)} : Answer{});
    }

    std::vector<std::string> asked;
};

struct ProductPictures : testing::Test {
    // What the completion got: "cached" or "downloaded", and the drawing's name, "pixels" or "nothing".
    std::string thumbnailOf(const WalletProductPictures::Product& product) {
        phone.run([&] { pictures.thumbnailCachedImageForSize(product, 40, note); });
        world.settle();
        // Emptied on reading, so the next request starts from a blank text.
        return std::exchange(outcome, "");
    }

    std::string outcome;
    const WalletProductPictures::Completion note = [this](bool downloaded, const WalletImage& image) {
        // Appends instead of assigning, so a completion called twice would show in the text.
        outcome += downloaded ? "downloaded " : "cached ";
        outcome += !image ? "nothing" : image.bitmap->drawing.empty() ? "pixels" : image.bitmap->drawing;
    };
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const std::shared_ptr<FakeDownloader> downloader = phone.run([] { return std::make_shared<FakeDownloader>(); });
    TKQProductPictures pictures{downloader};
};

TEST_F(ProductPictures, AThumbnailIsBuiltInOrDownloadedOnceUntilTheReset) {
    struct Case {
        Dictionary product;
        const char *first, *second;
    };
    // The first text is expected before and after a reset, the second from a repeat between them.
    // The last product has another card type beside 103 and so gets no transit drawing.
    const Case cases[] = {
        {{{"featureIdentifier", 2}, {"thumbnailImageUrl", "t"}},
         "cached CardTypePicker-Credit",
         "cached CardTypePicker-Credit"},
        {{{"cardTypes", Array{103}}}, "cached TransitCard", "cached TransitCard"},
        {{{"cardTypes", Array{103}}, {"thumbnailImageUrl", "t"}}, "downloaded pixels", "cached pixels"},
        {{{"cardTypes", Array{1, 103}}}, "downloaded nothing", "downloaded nothing"},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.product.description());
        const auto product = std::make_shared<WalletPaymentSetupProduct>(each.product);
        EXPECT_EQ(thumbnailOf(product), each.first);
        EXPECT_EQ(thumbnailOf(product), each.second);
        pictures.resetCache(product);
        EXPECT_EQ(thumbnailOf(product), each.first);
    }
    // The two built-in cases ask for nothing. The third asks for "t" at first and after the reset.
    // The fourth fails all three times, and since failures are not kept it asks each time.
    EXPECT_EQ(downloader->asked, (std::vector<std::string>{"t", "t", "none", "none", "none"}));
}

TEST_F(ProductPictures, ADownloadMayEndAfterItsProduct) {
    phone.run([&] {
        // The temporary pointer is the test's only hold on the product and ends with this
        // statement, before the queued completion runs.
        pictures.logoCachedImage(std::make_shared<WalletPaymentSetupProduct>(Dictionary{{"logoImageUrl", "l"}}), note);
    });
    world.settle();
    EXPECT_EQ(outcome, "downloaded pixels");
}

TEST_F(ProductPictures, ThePlasticCardIsTheFirstEntrysForTheScale) {
    const auto urlFor = [&](Array images, double scale) {
        const Dictionary resources{{"animation", Dictionary{{"plasticCardImages", images}}}};
        return phone.run([&] { return TKQProductPictures::getCardImageUrlFromMetadata({resources}, scale); });
    };
    const Dictionary both{{"2x", "two"}, {"3x", "three"}};
    EXPECT_EQ(urlFor({Value(both)}, 2.0), "two");
    EXPECT_EQ(urlFor({Value(both)}, 2.5), "three");
    // An empty first entry is not made up for by a complete second one.
    EXPECT_EQ(urlFor({Dictionary(), both}, 2.0), std::nullopt);
    // Has to come before the empty list below, which writes this very message.
    EXPECT_FALSE(phone.log->contains("Malformed reader mode resources"));
    EXPECT_EQ(urlFor({}, 2.0), std::nullopt);
    EXPECT_TRUE(phone.log->contains("Malformed reader mode resources - missing card image urls"));
}

}  // namespace
