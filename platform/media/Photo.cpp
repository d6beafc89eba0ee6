/*
 * Reads a picture's size from its first bytes, and turns, scales or recompresses pictures for
 * showing and sending. The size functions read through numberAt(), whose 0 for missing bytes lets
 * them meet a cut-off header without checks of their own. orientationIn() finds where the camera
 * data keeps its orientation; turnOf() reads that number to choose a Turn, and setUpright()
 * overwrites it in the file. decodePhoto() scales before it turns, so there is less to turn.
 */
#include "platform/media/Photo.h"

#include <fcntl.h>

#include <algorithm>
#include <cmath>

#include "platform/media/Formats.h"

namespace {

enum class ByteOrder { big, little };

// 0 beyond the end.
std::int64_t numberAt(ByteView data, std::size_t place, std::size_t size, ByteOrder order = ByteOrder::big) {
    // Subtracts because place + size could wrap around when the place was read from the data.
    if (place > data.size() || size > data.size() - place) return 0;
    return (order == ByteOrder::big ? readBigEndian : readLittleEndian)(data.subspan(place, size));
}

Bytes headOf(const Descriptor& file) {
    Bytes head(imageHeadSize);
    // A failed read gives -1 and so an empty head; a short file leaves just what was read.
    head.resize(std::max<ssize_t>(0, pread(file.get(), head.data(), head.size(), 0)));
    return head;
}

PixelSize sizeOfJpeg(ByteView data) {
    // Starts behind the two bytes of the start marker. Each round moves on by at least one byte
    // and the end reads as 0, so a broken length cannot keep it going.
    for (std::size_t place = 2; numberAt(data, place, 1) == 0xff;) {
        const std::int64_t marker = numberAt(data, place + 1, 1);
        // c4, c8 and cc lie among the frame markers but begin no frame. A frame holds its length,
        // one byte of precision, the height and then the width.
        const bool beginsFrame = marker >> 4 == 0xc && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
        if (beginsFrame) return {numberAt(data, place + 7, 2), numberAt(data, place + 5, 2)};
        // A second ff is padding before the marker. A segment's length counts its own two bytes
        // but not the marker's two.
        place += marker == 0xff ? 1 : 2 + numberAt(data, place + 2, 2);
    }
    return {};
}

// The picture, each of its tiles and its thumbnail have a box with their size.
PixelSize sizeOfHeif(ByteView data) {
    // The length is given because the text begins with a zero. 0x14 is the whole box: size, name,
    // version with flags, width and height, four bytes each.
    constexpr std::string_view box{"\0\0\0\x14ispe", 8};
    PixelSize largest;
    for (std::size_t place = 0; (place = asText(data).find(box, place)) != box.npos; place += box.size())
        largest = {std::max(largest.width, numberAt(data, place + 12, 4)),
                   std::max(largest.height, numberAt(data, place + 16, 4))};
    return largest;
}

// How the stored pixels are read so that they stand upright.
struct Turn {
    bool swapsAxes = false, fromRight = false, fromBottom = false;
};

constexpr std::string_view cameraDataStart{"Exif\0\0", 6};

// A number of two bytes in the camera data.
struct Orientation {
    std::size_t place;
    ByteOrder order;
};

// The place counts from the start of cameraData. With a table at 8, the first entry is at 10 and
// its value at 6 + 10 + 8 = 24. A table beyond the end has a count of 0.
std::optional<Orientation> orientationIn(ByteView cameraData) {
    constexpr std::size_t entrySize = 12;
    constexpr int orientationTag = 0x112;
    const ByteView data = cameraData.subspan(std::min(cameraDataStart.size(), cameraData.size()));
    const ByteOrder order = asText(data).starts_with("II") ? ByteOrder::little : ByteOrder::big;
    const std::size_t table = numberAt(data, 4, 4, order);
    for (std::int64_t index = 0; index < numberAt(data, table, 2, order); ++index) {
        const std::size_t entry = table + 2 + index * entrySize;
        if (numberAt(data, entry, 2, order) == orientationTag)
            return Orientation{cameraDataStart.size() + entry + 8, order};
    }
    return std::nullopt;
}

std::optional<Turn> turnOf(ByteView cameraData) {
    constexpr int firstTurned = 2;
    constexpr Turn turns[] = {{false, true, false}, {false, true, true}, {false, false, true}, {true, false, false},
                              {true, false, true},  {true, true, true},  {true, true, false}};
    const auto orientation = orientationIn(cameraData);
    if (!orientation) return std::nullopt;
    // 0 and 1 wrap around to huge indexes, so the one comparison below refuses them as well as 9
    // and above. 6 gives index 4.
    const std::size_t turn = numberAt(cameraData, orientation->place, 2, orientation->order) - firstTurned;
    return turn < std::size(turns) ? std::optional(turns[turn]) : std::nullopt;
}

// Fetches each upright pixel from where it is stored. With {true, false, true}, the pixel at (0,
// 0) comes from the first column of the last row: a quarter turn clockwise.
Image turned(const Image& image, Turn turn) {
    Image upright = turn.swapsAxes ? Image::blank(image.height, image.width) : Image::blank(image.width, image.height);
    for (int y = 0; y < upright.height; ++y) {
        for (int x = 0; x < upright.width; ++x) {
            const int column = turn.swapsAxes ? y : x, row = turn.swapsAxes ? x : y;
            std::copy_n(image.at(turn.fromRight ? image.width - 1 - column : column,
                                 turn.fromBottom ? image.height - 1 - row : row),
                        Image::channels, upright.at(x, y));
        }
    }
    return upright;
}

void putOnWhite(Image& image) {
    for (std::size_t place = 0; place < image.pixels.size(); place += Image::channels) {
        std::uint8_t* pixel = &image.pixels[place];
        // Keeps the old alpha while the pixel becomes opaque. Alpha 0 gives white whatever the
        // colour was.
        const int alpha = std::exchange(pixel[Image::alphaChannel], Image::opaque);
        for (int colour = 0; alpha < Image::opaque && colour < Image::alphaChannel; ++colour)
            pixel[colour] = Image::opaque - (Image::opaque - pixel[colour]) * alpha / Image::opaque;
    }
}

}  // namespace

PixelSize pixelSizeOf(ByteView head) {
    const std::string_view text = asText(head);
    if (imageFormatOf(head) == ImageFormat::png) return {numberAt(head, 16, 4), numberAt(head, 20, 4)};
    if (imageFormatOf(head) == ImageFormat::jpeg) return sizeOfJpeg(head);
    if (text.starts_with("GIF8"))
        return {numberAt(head, 6, 2, ByteOrder::little), numberAt(head, 8, 2, ByteOrder::little)};
    return text.size() > 4 && text.substr(4).starts_with("ftyp") ? sizeOfHeif(head) : PixelSize();
}

PixelSize pixelSizeOfImageFile(const Path& path) {
    // Without O_NONBLOCK, opening a named pipe would wait for a writer.
    const Result<Descriptor> file = openFile(path, O_RDONLY | O_NONBLOCK);
    return file ? pixelSizeOf(headOf(*file)) : PixelSize();
}

Result<void> setUpright(const Path& jpeg) {
    const Descriptor file = TRY(openFile(jpeg, O_RDWR));
    const Bytes head = headOf(file);
    const std::size_t start = asText(head).find(cameraDataStart);
    const auto orientation = start == std::string::npos ? std::nullopt : orientationIn(ByteView(head).subspan(start));
    if (!orientation) return {};
    const Bytes upright = orientation->order == ByteOrder::big ? Bytes{0, 1} : Bytes{1, 0};
    // The place counts from the camera data, so start is added to get the offset in the file. The
    // pixels are not encoded anew.
    const ssize_t written = pwrite(file.get(), upright.data(), upright.size(), start + orientation->place);
    return written == std::ssize(upright) ? Error() : errnoError(errno, jpeg.native());
}

Result<Photo> decodePhoto(ByteView data, PixelSize bounds) {
    // Twice the size that is wanted is enough to look well once it is scaled down.
    const std::int64_t sideMax = std::clamp<std::int64_t>(std::max(bounds.width, bounds.height), 1, INT_MAX / 2);
    formats::Picture picture = TRY(formats::decode(data, photoPixelsMax, 2 * sideMax));
    const std::optional<Turn> turn = turnOf(picture.cameraData);
    // The bounds are meant for the upright picture, but are applied to the stored one below.
    if (turn && turn->swapsAxes) std::swap(bounds.width, bounds.height);

    Image& image = picture.image;
    const std::int64_t longerSide = std::max(image.width, image.height);
    // The longer side at which this side fits its bound, without enlarging. A stored 64 by 32 with
    // swapped bounds of 32 by 100 is allowed 32 by its width and 64 by its height. The smaller
    // wins: 32 by 16, which is then turned to 16 by 32.
    const auto allowedBy = [&](std::int64_t bound, int side) {
        return std::clamp<std::int64_t>(bound, 1, side) * longerSide / side;
    };
    const auto longerSideMax = std::min(allowedBy(bounds.width, image.width), allowedBy(bounds.height, image.height));
    if (longerSideMax < longerSide) image = scaledToFit(image, longerSideMax);
    (void)formats::convertToStandardColours(picture);  // a broken profile is no reason to show nothing
    return Photo{turn ? turned(image, *turn) : std::move(image), turn || longerSideMax < longerSide};
}

Result<Bytes> squeezedJpeg(Image image, std::size_t sizeMax) {
    constexpr int qualities[] = {85, 65}, longerSideMin = 32;
    if (!image.isWhole()) return posixError(posix::invalidArgument);
    putOnWhite(image);
    for (;;) {
        Bytes data;
        for (const int quality : qualities)
            if (data = TRY(formats::encodeJpeg(image, {}, quality)); data.size() <= sizeMax) return data;
        // The size follows the area, roughly.
        const double factor = 0.9 * std::sqrt(static_cast<double>(sizeMax) / data.size());
        // A round gives up at most half of the side. At that pace 300 becomes 150, 75, 37 and then
        // 18, which is refused.
        const int longerSide = std::max(image.width, image.height) * std::max(factor, 0.5);
        if (longerSide < longerSideMin) return posixError(posix::fileTooLarge, "The picture cannot be made so small");
        image = scaledToFit(image, longerSide);
    }
}
