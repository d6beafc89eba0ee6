// Pictures in any format, as a contact, a message, an album or a request brings them, and the heads of movies.
#include <lcms2.h>
#include <sys/mman.h>

#include "platform/conversion/MovieHeader.h"
#include "platform/media/Formats.h"
#include "platform/media/Photo.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

// Decodes the bytes twice, first within a number of pixels and then within a square. Failing is
// allowed in both cases, but a result has to be whole and keep to its limit.
void readPicture(ByteView bytes) {
    // The limit of 65536 pixels just admits 256 by 256. The wide example with its 300 by 9 passes
    // it, but exceeds the side of 64 and has to shrink.
    constexpr std::int64_t sideMax = 64, pixelsMax = 1 << 16;
    static_cast<void>(pixelSizeOf(bytes));
    const Result<Image> image = decodeImage(bytes, pixelsMax);
    if (!image) return;
    CHECK(image->isWhole() && image->width * image->height <= pixelsMax);
    if (const Result<Photo> photo = decodePhoto(bytes, {sideMax, sideMax}))
        CHECK(photo->image.isWhole() && photo->image.width <= sideMax && photo->image.height <= sideMax);
}

void readMovie(ByteView bytes) {
    // One file in memory serves all inputs, reached by path through /proc. It is emptied before
    // each write, or the tail of a longer earlier input would remain behind a shorter one.
    static const int file = memfd_create("movie", 0);
    CHECK(ftruncate(file, 0) == 0 && pwrite(file, bytes.data(), bytes.size(), 0) == std::ssize(bytes));
    CHECK(MovieHeader::of("/proc/self/fd/" + std::to_string(file)).seconds >= 0);
}

// Puts an sRGB profile into a JPEG, as a segment directly behind its start marker.
Bytes withColourProfile(ByteView jpeg) {
    const cmsHPROFILE profile = cmsCreate_sRGBProfile();
    // The length is given because the text contains a zero byte, at which it would otherwise end.
    // The last two bytes say that this is part 1 of 1.
    Bytes content = toBytes(std::string_view("ICC_PROFILE\0\1\1", 14));
    // Goes in as the room available and comes back as the bytes used, to which the content is then
    // cut.
    cmsUInt32Number size = 8192;
    const std::size_t headSize = content.size();
    content.resize(headSize + size);
    CHECK(cmsSaveProfileToMem(profile, &content[headSize], &size));
    cmsCloseProfile(profile);
    content.resize(headSize + size);

    Bytes whole{0xff, 0xd8, 0xff, 0xe2};
    // A segment's length counts its own two bytes but not the marker before it.
    appendBigEndian(whole, content.size() + 2, 2);
    append(whole, content);
    // The start marker of the original is skipped, since the new head already has one.
    append(whole, jpeg.subspan(2));
    return whole;
}

// The size in front includes the eight bytes of size and kind, so eight bytes of content make a
// box of 16.
Bytes box(std::string_view kind, ByteView content) {
    Bytes whole;
    appendBigEndian(whole, content.size() + 8, 4);
    append(whole, asBytes(kind));
    append(whole, content);
    return whole;
}

}  // namespace

std::vector<Reader> readers() {
    const Bytes turned = *fromHex("45786966000049492a00080000000100120103000100000006000000");  // camera data
    const Image small = Image::blank(5, 3), wide = Image::blank(300, 9);  // a photo of the wide one is made smaller
    std::vector<Bytes> pictures{
        *formats::encodeJpeg(small, turned), withColourProfile(*encodeImage(small, ImageFormat::jpeg)),
        // An interlaced PNG with a palette, and a JPEG with four scans.
        *fromHex("89504e470d0a1a0a0000000d4948445200000009000000090203000001eaf8de150000000c504c54450001020304050607"
                 "08090a0bdc4c389c0000000174524e5380ad5e5b46000000114944415478da63946644831084c447c100457a03238a5c11"
                 "a70000000049454e44ae426082"),
        *fromHex("ffd8ffdb0043001b12141714111b1716171e1c1b2028422b28252528513a3d3042605565645f555d5b6a7899816a719073"
                 "5b5d85b586909ea3abadab6780bcc9baa6c799a8aba4ffc2000b080008000901011100ffc4001500010100000000000000"
                 "000000000000000203ffda000801010000000199ffc4001d10000104020300000000000000000000000200010311132162"
                 "a2e2ffda0008010100013f018200c62442cf6d7b5878f5f2bfffda00080101000000107fffc40019100101000301000000"
                 "0000000000000000011110214131ffda0008010100013f102b1e87c8735db1e9257584ffd9")};
    for (const auto format : {ImageFormat::png, ImageFormat::jpeg, ImageFormat::jpeg2000})
        for (const Image& image : {small, wide}) pictures.push_back(*encodeImage(image, format));

    Bytes track = box("stsd", box("hvc1", Bytes(8)));
    // Eight zero bytes go between the head of "stsd" and its entry. The size has to grow with
    // them, from 24 to 32, which still fits its lowest byte.
    track.insert(track.begin() + 8, 8, 0);
    track[3] += 8;
    // Wraps from the inside out, each box adding eight bytes: 40, 48, 56, 64. "mvhd" is appended
    // after the loop, so it lies beside "trak" and not within it.
    for (const char* kind : {"stbl", "minf", "mdia", "trak"}) track = box(kind, track);
    append(track, box("mvhd", Bytes(96, 1)));
    return {{readPicture, pictures}, {readMovie, {box("moov", track)}}};
}
