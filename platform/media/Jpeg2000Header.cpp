// OpenJPEG takes memory for every tile, component, precinct, code block and layer that a header names, some of it
// while it reads the header. So the headers are looked through before the library sees them.

#include "platform/media/Formats.h"

namespace formats {
namespace {

// The walk through the codestream refuses any marker that is not listed here.
enum Marker : std::uint32_t {
    imageSize = 0xff51,
    codingStyle = 0xff52,
    componentCodingStyle = 0xff53,
    tilePartLengths = 0xff55,
    packetLengths = 0xff58,
    quantisation = 0xff5c,
    componentQuantisation = 0xff5d,
    comment = 0xff64,
    startOfTilePart = 0xff90,
    startOfData = 0xff93,
    endOfCodestream = 0xffd9,
};

constexpr std::uint64_t tilesMax = 256;
constexpr std::uint32_t layersMax = 64, levelsMax = 10, precisionMax = 16;
// Powers of two: blocks have sides of at least 16 samples and precincts of 32, because smaller
// ones multiply their number.
constexpr std::uint32_t blockSideExponentMin = 4, precinctSideExponentMin = 5;

Error refused() { return broken("JPEG 2000"); }

// Reads big-endian numbers; past the end they are 0.
struct Cursor {
    // Gives fewer bytes, or none, when the data run out, and never fails. The callers notice
    // because the zeros read then are refused.
    ByteView take(std::size_t size) {
        const ByteView taken = rest.first(std::min(size, rest.size()));
        rest = rest.subspan(taken.size());
        return taken;
    }
    std::uint32_t number(std::size_t size) { return readBigEndian(take(size)); }

    ByteView rest;
};

// Takes a bare codestream or looks for one among the boxes of a file. The result is a view into
// the data, which must outlive it.
Result<ByteView> findCodestream(ByteView data) {
    if (asText(data).starts_with(jpeg2000CodestreamStart)) return data;
    constexpr std::uint32_t boxHeaderSize = 8;
    // Ends for any input, as each round uses up at least the 8 bytes of a header or all that is
    // left.
    for (Cursor file{data};;) {
        const std::uint32_t boxSize = file.number(4);  // 0 for a box that reaches to the end
        const bool isCodestream = asText(file.take(4)) == "jp2c";
        // The size includes the header, so a smaller one would wrap around in the subtraction
        // below. This also refuses 1, which announces a 64-bit size.
        if (boxSize != 0 && boxSize < boxHeaderSize) return refused();
        const ByteView content = file.take(boxSize == 0 ? file.rest.size() : boxSize - boxHeaderSize);
        if (isCodestream && asText(content).starts_with(jpeg2000CodestreamStart)) return content;
        if (file.rest.empty()) return refused();
    }
}

// The cursor is a copy that holds only this segment, so reading here can't disturb the walk of the
// caller.
Result<void> readImageSize(Cursor segment, std::int64_t pixelsMax, Codestream& codestream) {
    segment.take(2);  // capabilities
    const std::uint32_t width = segment.number(4), height = segment.number(4);
    const std::uint32_t left = segment.number(4), top = segment.number(4);
    const std::uint64_t tileWidth = segment.number(4), tileHeight = segment.number(4);
    segment.take(8);  // where the tiles begin: not after the picture
    const std::uint32_t components = segment.number(2);

    TRY(checkSize(width, height, pixelsMax));
    if (left || top || !tileWidth || !tileHeight || !components || components > Image::channels) return refused();
    // Tiles across times tiles down, both rounded up: 1000 by 1000 pixels in tiles of 400 by 400
    // make 9. The 64-bit tile sizes keep the sums from overflowing.
    if ((width + tileWidth - 1) / tileWidth * ((height + tileHeight - 1) / tileHeight) > tilesMax) return refused();
    for (std::uint32_t component = 0; component < components; ++component) {
        // The top bit, for signed samples, counts as too precise.
        const std::uint32_t precision = segment.number(1) + 1, stepAcross = segment.number(1);
        // Every component must have full resolution, one sample for each pixel. The step down is
        // read last, as it is stored.
        if (precision > precisionMax || stepAcross != 1 || segment.number(1) != 1) return refused();
    }
    codestream.width = width;
    codestream.height = height;
    return {};
}

Result<void> readCodingStyle(Cursor segment, std::uint32_t marker, Codestream& codestream) {
    // One byte is enough for the index with so few components.
    if (marker == componentCodingStyle) segment.take(1);  // which component
    const bool namesPrecincts = segment.number(1) & 1;
    if (marker == codingStyle) {
        segment.take(1);  // progression
        if (segment.number(2) > layersMax) return refused();
        segment.take(1);  // colour transform
    }
    const std::uint32_t levels = segment.number(1);
    // Stored less 2: a 4 means 6, a side of 64 samples.
    const std::uint32_t blockWidthExponent = segment.number(1) + 2, blockHeightExponent = segment.number(1) + 2;
    if (levels > levelsMax || std::min(blockWidthExponent, blockHeightExponent) < blockSideExponentMin)
        return refused();
    segment.take(2);  // block style, wavelet
    // One byte for each resolution, which is one more than the levels, with the width's exponent
    // in the low half and the height's in the high half: 0x88 is 256 by 256. A segment that ends
    // early reads as 0 and is refused.
    for (std::uint32_t level = 0; namesPrecincts && level <= levels; ++level) {
        const std::uint32_t exponents = segment.number(1);
        if (std::min(exponents & 0xf, exponents >> 4) < precinctSideExponentMin) return refused();
    }
    // Components may differ, so the smallest number counts: decodeJpeg2000 can't halve more often
    // than that.
    codestream.levels = std::min<int>(codestream.levels, levels);
    return {};
}

}  // namespace

// Walks from marker to marker and checks those that cost memory. What follows the end marker is
// cut off. If that marker is missing, the walk runs into the end, reads a segment size of 0 and
// refuses.
Result<Codestream> checkedCodestream(ByteView data, std::int64_t pixelsMax) {
    Codestream codestream{TRY(findCodestream(data))};
    const std::size_t size = codestream.data.size();
    Cursor cursor{codestream.data};
    cursor.take(2);  // the start's marker, which has no content
    const auto position = [&] { return size - cursor.rest.size(); };

    for (std::size_t tilePartEnd = 0;;) {
        const std::size_t markerPosition = position();
        const std::uint32_t marker = cursor.number(2);
        if (marker == endOfCodestream) {
            codestream.data = codestream.data.first(position());
            return codestream;
        }
        if (marker == startOfData) {
            // Refuses data before any tile part, while the end is still 0, and a tile part that
            // ends within its own headers. A second block of data in one tile part fails here too.
            if (tilePartEnd < position()) return refused();
            // The compressed data are passed over unread. An end beyond the data just empties the
            // cursor.
            cursor.take(tilePartEnd - position());
            continue;
        }
        const std::uint32_t segmentSize = cursor.number(2);
        // The size counts its own two bytes.
        if (segmentSize < 2) return refused();
        Cursor segment{cursor.take(segmentSize - 2)};
        switch (marker) {
            case imageSize: TRY(readImageSize(segment, pixelsMax, codestream)); break;
            case codingStyle:
            case componentCodingStyle: TRY(readCodingStyle(segment, marker, codestream)); break;
            case startOfTilePart: {
                segment.take(2);  // which tile
                const std::uint32_t tilePartSize = segment.number(4);
                // Counted from the first byte of the marker: at 200 with a size of 1000 it ends at
                // 1200. A size of 0 means up to the end marker, the last two bytes.
                tilePartEnd = tilePartSize ? markerPosition + tilePartSize : size - 2;
                break;
            }
            case tilePartLengths:
            case packetLengths:
            case quantisation:
            case componentQuantisation:
            case comment: break;
            default: return refused();  // the library would search its content for further markers
        }
    }
}

}  // namespace formats
