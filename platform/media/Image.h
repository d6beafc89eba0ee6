#pragma once

#include "platform/values/Value.h"

// A decoded picture: rows from the top, each pixel red, green, blue and alpha (not premultiplied), one byte each.
// It lies in a dictionary as archive(image).
struct Image {
    static constexpr int channels = 4, alphaChannel = 3;
    static constexpr std::uint8_t opaque = 255;

    int width = 0, height = 0;
    Bytes pixels;

    static Image blank(int width, int height);  // transparent

    std::uint8_t* at(int x, int y) { return &pixels[offsetOf(x, y)]; }
    const std::uint8_t* at(int x, int y) const { return &pixels[offsetOf(x, y)]; }
    bool isWhole() const;  // not empty, and the pixels are as many as the size says
    bool operator==(const Image&) const = default;

    static constexpr std::string_view className = "Image";
    static void fields(auto& image, auto field) {
        field("width", image.width);
        field("height", image.height);
        field("pixels", image.pixels);
    }
    Dictionary encode() const;
    static std::optional<Image> decode(const Dictionary& fields);

private:
    std::size_t offsetOf(int x, int y) const { return (static_cast<std::size_t>(y) * width + x) * channels; }
};

// The mean of a rectangle, in which a pixel counts as much as it covers. Where nothing does, `mean` stays as it is.
void average(const Image& image, int left, int right, int top, int bottom, std::uint8_t* mean);
// In proportion, and never larger than it was.
Image scaledToFit(const Image& image, int longerSideMax);
Image centralSquare(const Image& image);
