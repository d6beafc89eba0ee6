/*
 * Draws the round picture for a person from a photo, initials or a silhouette. Lettering and
 * silhouette are functions that give the distance of a point from the shape, in coordinates where
 * the disc has radius 1. One routine turns such distances into soft-edged coverage of pixels; it
 * serves both to paint white on grey and to cut the finished square into a disc.
 */
#include "platform/media/Monogram.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "platform/media/Formats.h"
#include "platform/media/ImageCodec.h"
#include "platform/values/Text.h"

namespace {

struct Point {
    double x, y;
};
struct Stroke {
    Point from, to;
};

// How far a point lies outside a shape; negative inside. The disc reaches from -1 to 1.
using Shape = std::function<double(Point)>;

// A to Z as lines through points of a grid 4 wide and 6 high: two digits for each point, a blank lifts the pen.
constexpr std::string_view letters[] = {"062046 1434",
                                        "00063645443303 3342413000",
                                        "4130100105163645",
                                        "00062644422000",
                                        "40000646 0333",
                                        "400006 0333",
                                        "41301001051636454323",
                                        "0006 4046 0343",
                                        "2026 1030 1636",
                                        "3035261605",
                                        "0006 4004 1346",
                                        "000646",
                                        "0600244046",
                                        "06004640",
                                        "100105163645413010",
                                        "06003041423303",
                                        "100105163645413010 2446",
                                        "06003041423303 2346",
                                        "413010010213334445361605",
                                        "0040 2026",
                                        "000516364540",
                                        "002640",
                                        "0016223640",
                                        "0046 4006",
                                        "002340 2326",
                                        "00400646"};
// Two letters with their gap take 9.6 grid steps, about 1.06 of the disc's width of 2.
constexpr double gridStep = 0.11, letterWidth = 4, letterHeight = 6, letterGap = 1.6, penRadius = 0.045;

// The plain letters of U+00C0 to U+00DF, and of the small ones after them.
constexpr char32_t firstAccented = 0xc0, lastAccented = 0xff;
// Indexed by the distance from U+00C0, modulo 32, so É and é both reach entry 9, an E. A blank
// marks a character without a plain letter.
constexpr std::string_view unaccented = "AAAAAAACEEEEIIIIDNOOOOO OUUUUY  ";

constexpr std::uint8_t discColour[] = {142, 147, 160};

// Gives one letter from A to Z or nothing, as lettering() has strokes for no others. Only ASCII is
// put in upper case before, so small accented letters are left to the table.
std::string initialOf(std::string_view name) {
    const std::u32string characters = toCodePoints(upperAscii(trimmed(name)));
    char32_t initial = characters.empty() ? ' ' : characters.front();
    if (initial >= firstAccented && initial <= lastAccented)
        initial = unaccented[(initial - firstAccented) % unaccented.size()];
    return initial >= 'A' && initial <= 'Z' ? std::string(1, initial) : "";
}

double distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

double distance(Point point, const Stroke& stroke) {
    const auto [from, to] = stroke;
    const Point way{to.x - from.x, to.y - from.y};
    // How far along the stroke the nearest point lies, from 0 to 1; the clamp makes the ends count
    // for points beyond them. For the stroke from (0, 0) to (4, 0) and the point (1, 1) it is
    // 0.25, and the distance is 1. A stroke without length would divide by zero.
    const double along = std::clamp(
        ((point.x - from.x) * way.x + (point.y - from.y) * way.y) / (way.x * way.x + way.y * way.y), 0.0, 1.0);
    return distance(point, Point{from.x + along * way.x, from.y + along * way.y});
}

Shape lettering(std::string_view initials) {
    std::vector<Stroke> strokes;
    // Centres the row: one letter starts at -2, two start at -4.8.
    double left = -(initials.size() * (letterWidth + letterGap) - letterGap) / 2;
    for (const char initial : initials) {
        for (const std::string& line : split(letters[initial - 'A'], ' ')) {
            const auto point = [&](std::size_t at) {
                // The grid's middle row, 3, lands on the centre of the disc, and y grows
                // downwards. In a lone A the point "06" becomes (-0.22, 0.33).
                return Point{(left + line[at] - '0') * gridStep, (line[at + 1] - '0' - letterHeight / 2) * gridStep};
            };
            // Joins each point to the one before: "062046" gives the strokes 06 to 20 and 20 to
            // 46.
            for (std::size_t at = 2; at < line.size(); at += 2) strokes.push_back({point(at - 2), point(at)});
        }
        left += letterWidth + letterGap;
    }
    // The strokes are copied into the function, which outlives this call.
    return [strokes](Point point) {
        double nearest = INFINITY;
        for (const Stroke& stroke : strokes) nearest = std::min(nearest, distance(point, stroke));
        // Taking off the pen's radius gives the lines their width and round ends.
        return nearest - penRadius;
    };
}

// The nearer of two circles counts. The shoulders are centred on the lower edge of the disc, which
// cuts them off later, and their top at 0.25 leaves a gap below the head, which ends at 0.13.
double silhouette(Point point) {
    constexpr Point head{0, -0.22}, shoulders{0, 1.0};
    constexpr double headRadius = 0.35, shouldersRadius = 0.75;
    return std::min(distance(point, head) - headRadius, distance(point, shoulders) - shouldersRadius);
}

// Calls `paint` for each pixel of a square picture, with how much of it the shape covers.
void cover(Image& image, const Shape& shape, const std::function<void(std::uint8_t* pixel, double share)>& paint) {
    const double radius = image.width / 2.0;
    for (int y = 0; y < image.height; ++y) {
        for (int x = 0; x < image.width; ++x) {
            // Measured at the pixel's centre and scaled back to pixels: with a width of 60, the
            // first column lies at -0.983.
            const double pixelsOutside = shape({(x + 0.5) / radius - 1, (y + 0.5) / radius - 1}) * radius;
            // An edge through the centre covers half the pixel; half a pixel further in or out it
            // is all or nothing. This smooths the edges.
            paint(image.at(x, y), std::clamp(0.5 - pixelsOutside, 0.0, 1.0));
        }
    }
}

Image whiteOnGrey(const Shape& shape, int side) {
    Image image = Image::blank(side, side);
    cover(image, shape, [](std::uint8_t* pixel, double share) {
        for (int colour = 0; colour < Image::alphaChannel; ++colour)
            pixel[colour] = std::lerp(discColour[colour], 255, share);
        pixel[Image::alphaChannel] = Image::opaque;
    });
    return image;
}

Image rounded(Image image) {
    const auto disc = [](Point point) { return std::hypot(point.x, point.y) - 1; };
    // Multiplies instead of setting, so that transparent parts of a photo stay transparent.
    cover(image, disc, [](std::uint8_t* pixel, double share) { pixel[Image::alphaChannel] *= share; });
    return image;
}

}  // namespace

Monogram monogramFor(const MonogramSubject& subject, int diameter) {
    // For a diameter of 60 the longer side stays at 480 or more, so a picture of 3000 by 900 keeps
    // a shorter side of at least 144.
    const int longerSideMin = 8 * diameter;  // leaves the square large enough, but for the longest of pictures
    // A missing or unreadable picture is no error but leads on to the initials.
    if (const auto picture = formats::decode(subject.picture, photoPixelsMax, longerSideMin))
        return {rounded(scaledToFit(centralSquare(picture->image), diameter)), true};
    // Either name may give nothing; the other letter then stands alone.
    const std::string initials = initialOf(subject.givenName) + initialOf(subject.familyName);
    return {rounded(whiteOnGrey(initials.empty() ? silhouette : lettering(initials), diameter))};
}
