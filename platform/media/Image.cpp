/*
 * Scales and crops pictures and carries them through dictionaries. To shrink one, scaledToFit()
 * gives each new pixel the rectangle of old pixels it stands for and lets average() reduce that to
 * one colour. centralSquare() copies rows unchanged.
 */
#include "platform/media/Image.h"

#include <algorithm>

#include "platform/values/RecordFields.h"

namespace {

// The length is 64 bits wide so that the product, taken before the division to lose less, does not
// overflow an int.
int scaled(std::int64_t length, int numerator, int denominator) { return length * numerator / denominator; }

}  // namespace

void average(const Image& image, int left, int right, int top, int bottom, std::uint8_t* mean) {
    std::uint64_t sums[Image::channels] = {};
    for (int y = top; y < bottom; ++y) {
        for (int x = left; x < right; ++x) {
            const std::uint8_t* pixel = image.at(x, y);
            // Weighted by alpha: an opaque red of 200 beside a fully transparent green gives red
            // 200, green 0 and alpha 127.
            for (int colour = 0; colour < Image::alphaChannel; ++colour)
                sums[colour] += pixel[colour] * pixel[Image::alphaChannel];
            sums[Image::alphaChannel] += pixel[Image::alphaChannel];
        }
    }
    const std::uint64_t coverage = sums[Image::alphaChannel];
    // Also keeps the divisions below from dividing by zero, for an empty rectangle too.
    if (coverage == 0) return;
    for (int colour = 0; colour < Image::alphaChannel; ++colour) mean[colour] = sums[colour] / coverage;
    mean[Image::alphaChannel] = coverage / (right - left) / (bottom - top);
}

Image Image::blank(int width, int height) {
    return {width, height, Bytes(static_cast<std::size_t>(width) * height * channels)};
}

// The sides are checked first, as offsetOf() would turn a negative one into a huge size.
bool Image::isWhole() const { return width > 0 && height > 0 && pixels.size() == offsetOf(0, height); }

Dictionary Image::encode() const { return recordFields::encode(*this); }

std::optional<Image> Image::decode(const Dictionary& fields) {
    auto image = recordFields::decode<Image>(fields);
    if (!image.isWhole()) return {};
    return image;
}

Image scaledToFit(const Image& image, int longerSideMax) {
    const int longerSide = std::max(image.width, image.height);
    // From here on the picture only shrinks, so each rectangle below is at least one pixel wide
    // and high if the picture is whole.
    if (longerSide <= longerSideMax) return image;

    Image small = Image::blank(std::max(1, scaled(image.width, longerSideMax, longerSide)),
                               std::max(1, scaled(image.height, longerSideMax, longerSide)));
    // A rectangle ends where the next begins, so each old pixel counts once: 5 columns made 2 are
    // split into 0 to 2 and 2 to 5.
    for (int y = 0; y < small.height; ++y)
        for (int x = 0; x < small.width; ++x)
            average(image, scaled(x, image.width, small.width), scaled(x + 1, image.width, small.width),
                    scaled(y, image.height, small.height), scaled(y + 1, image.height, small.height), small.at(x, y));
    return small;
}

Image centralSquare(const Image& image) {
    const int side = std::min(image.width, image.height);
    Image square = Image::blank(side, side);
    // An odd remainder goes to the right and bottom: of 7 columns by 4 rows, columns 1 to 4 are
    // kept.
    for (int y = 0; y < side; ++y)
        std::copy_n(image.at((image.width - side) / 2, (image.height - side) / 2 + y), side * Image::channels,
                    square.at(0, y));
    return square;
}
