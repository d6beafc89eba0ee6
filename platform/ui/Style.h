#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/values/Bytes.h"

// The values that views show.
namespace ui {

// Colours go by role, and the theme gives each a light and a dark shade. Black is `text`, the system's blue `accent`,
// its gray `quiet`, white `card` and an extra light gray `fill`.
enum class Color { clear, text, quiet, accent, red, green, card, fill, frame };

struct Rect {
    double x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};

struct Font {
    double points = 17;
    bool bold = false, italic = false;
    bool operator==(const Font&) const = default;
};

// A plain text with stretches that look different. They are counted in characters; of two the later one wins.
struct AttributedText {
    struct Range {
        std::size_t start = 0, length = 0;
        std::optional<Color> color;
        std::optional<Font> font;
    };

    std::string text;
    std::vector<Range> ranges;
};

// A drawing by its name, a file of an asset bundle by its path, or a picture as bytes. Without any it is no image.
struct Image {
    static Image named(std::string name) { return {.name = std::move(name)}; }
    static Image withData(Bytes pngOrJpeg) { return {.data = std::move(pngOrJpeg)}; }
    static Image appIcon(std::string_view bundleIdentifier) { return named("app:" + std::string(bundleIdentifier)); }

    Image flat(Color color) const;  // all of it in that colour
    Image flippedForRightToLeft() const;
    Image asAppIcon() const;  // on a tile

    explicit operator bool() const { return !name.empty() || !data.empty(); }
    bool operator==(const Image&) const = default;

    std::string name;
    Bytes data;
    std::optional<Color> tint;
    bool flips = false, onTile = false;
};

std::string_view nameOf(Color color);
std::optional<Color> colorNamed(std::string_view name);

}  // namespace ui
