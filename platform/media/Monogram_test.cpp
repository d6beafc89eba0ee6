/*
 * Checks the three kinds of monogram by comparing whole pictures: two subjects should look alike
 * exactly when they lead to the same drawing. The photos are made on the spot by encoding blank
 * images.
 */
#include "platform/media/Monogram.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/media/ImageCodec.h"

namespace {

Bytes pixelsFor(const MonogramSubject& subject) { return monogramFor(subject, 24).image.pixels; }

TEST(Monogram, IsADiscWithTheInitialsOrASilhouette) {
    const Monogram nobody = monogramFor({}, 60);
    EXPECT_FALSE(nobody.isContactImage);
    EXPECT_EQ(nobody.image.width, 60);
    // The corner lies outside the disc, the middle inside.
    EXPECT_EQ(nobody.image.at(0, 0)[Image::alphaChannel], 0);
    EXPECT_EQ(nobody.image.at(30, 30)[Image::alphaChannel], Image::opaque);

    std::set<Bytes> different{pixelsFor({})};
    for (char letter = 'A'; letter <= 'Z'; ++letter) different.insert(pixelsFor({std::string(1, letter)}));
    // The 26 letters and the silhouette, no two alike.
    EXPECT_EQ(different.size(), 27u);
    // An accented small letter counts as its plain capital, and a picture that does not decode
    // gives way to the initials.
    EXPECT_EQ(pixelsFor({"émile", "zola"}), pixelsFor({"Eva", "Zorn", toBytes("no picture")}));
    EXPECT_EQ(pixelsFor({"花子"}), pixelsFor({}));
}

TEST(Monogram, TakesTheOwnPictureButDoesNotEnlargeIt) {
    // A height of 100 gives a square of 100, reduced to 60; a height of 20 stays at 20.
    for (const auto [height, side] : {std::array{100, 60}, {20, 20}}) {
        const Monogram own = monogramFor({.picture = *encodeImage(Image::blank(300, height), ImageFormat::png)}, 60);
        EXPECT_TRUE(own.isContactImage);
        EXPECT_EQ(own.image, Image::blank(side, side));
    }
    const Bytes large = *encodeImage(Image::blank(3000, 900), ImageFormat::png);  // is read in a smaller size
    EXPECT_EQ(monogramFor({.picture = large}, 60).image, Image::blank(60, 60));
}

}  // namespace
