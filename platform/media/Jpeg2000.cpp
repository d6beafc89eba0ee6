/*
 * Decodes and encodes JPEG 2000 with OpenJPEG, which reads and writes memory through the callbacks
 * of a small file-like object. For decoding, the header check comes first and yields the bare
 * codestream with its size and levels; from these follows how often the library halves the
 * picture, and the separate planes it returns are woven into RGBA. Encoding goes the other way:
 * the picture is split into planes, compressed, and the written bytes are moved out at the end.
 */
#include <openjpeg.h>

#include <algorithm>
#include <bit>

#include "platform/media/Formats.h"

namespace formats {
namespace {

using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using CodecStream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;
using Planes = std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)>;

constexpr std::size_t streamBufferSize = 65536;
constexpr int colours = 3, precision = 8, resolutionsMax = 6;
// The library's sign for the end is the largest unsigned value, which -1 becomes here.
constexpr OPJ_SIZE_T endOfStream = -1;

// What the library reads or writes, with the place that it has come to.
struct MemoryFile {
    enum class Use { read, write };

    // The stream keeps a pointer to this object, so the object must stay in place and outlive the
    // stream. The null deleter leaves ownership here.
    CodecStream open(Use use) {
        CodecStream stream(opj_stream_create(streamBufferSize, use == Use::read), opj_stream_destroy);
        opj_stream_set_user_data(stream.get(), this, nullptr);
        opj_stream_set_user_data_length(stream.get(), data.size());
        opj_stream_set_read_function(stream.get(), [](void* into, OPJ_SIZE_T size, void* self) {
            MemoryFile& file = of(self);
            // Skipping and seeking check no bounds, so the position may lie beyond the end as well
            // as at it.
            if (file.position >= file.data.size()) return endOfStream;
            size = std::min(size, file.data.size() - file.position);
            std::copy_n(&file.data[file.position], size, static_cast<std::uint8_t*>(into));
            file.position += size;
            return size;
        });
        opj_stream_set_write_function(stream.get(), [](void* from, OPJ_SIZE_T size, void* self) {
            MemoryFile& file = of(self);
            // The library may seek back to fill in a length, so writing never shortens the data.
            // With 100 bytes, 4 written at 10 leave 100, and 4 written at 98 make 102.
            file.data.resize(std::max(file.data.size(), file.position + size));
            std::copy_n(static_cast<const std::uint8_t*>(from), size, file.data.begin() + file.position);
            file.position += size;
            return size;
        });
        opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T distance, void* self) {
            of(self).position += distance;
            return distance;
        });
        opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T position, void* self) -> OPJ_BOOL {
            of(self).position = position;
            return OPJ_TRUE;
        });
        return stream;
    }
    static MemoryFile& of(void* self) { return *static_cast<MemoryFile*>(self); }

    Bytes data;
    std::size_t position = 0;
};

void copyPlane(const opj_image_comp_t& plane, int channel, Image& image) {
    // Scales any precision to 8 bits: with 12 bits the brightest is 4095, and 2048 becomes 127.
    // The header check admits at most 16 bits, so the product with 255 fits an int.
    const int brightest = (1 << plane.prec) - 1;
    for (std::size_t pixel = 0; pixel < image.pixels.size() / Image::channels; ++pixel)
        image.pixels[pixel * Image::channels + channel] = std::clamp(plane.data[pixel], 0, brightest) * 255 / brightest;
}

// Grey or three colours, and after them perhaps alpha.
Result<Image> interleaved(const opj_image_t& planes) {
    // The first plane sets the size. The others must match it, since copyPlane uses one index for
    // the image and the plane.
    const OPJ_UINT32 width = planes.comps->w, height = planes.comps->h;
    for (const opj_image_comp_t& plane : std::span(planes.comps, planes.numcomps))
        if (!plane.data || plane.w != width || plane.h != height) return broken("JPEG 2000");
    Image image = Image::blank(width, height);
    // Stands for alpha where no plane brings it.
    std::ranges::fill(image.pixels, Image::opaque);
    for (int colour = 0; colour < colours; ++colour)
        copyPlane(planes.comps[planes.numcomps >= colours ? colour : 0], colour, image);
    // An even number, 2 or 4, means that alpha comes last after one grey or three colours. The
    // header check admits 1 to 4 components.
    if (planes.numcomps % 2 == 0) copyPlane(planes.comps[planes.numcomps - 1], Image::alphaChannel, image);
    return image;
}

// Lets the encoder leave out the alpha plane where it would say nothing.
bool isOpaque(const Image& image) {
    for (std::size_t alpha = Image::alphaChannel; alpha < image.pixels.size(); alpha += Image::channels)
        if (image.pixels[alpha] != Image::opaque) return false;
    return true;
}

Planes planesOf(const Image& image) {
    const unsigned width = image.width, height = image.height;
    std::vector<opj_image_cmptparm_t> layout(isOpaque(image) ? colours : Image::channels,
                                             {.dx = 1, .dy = 1, .w = width, .h = height, .prec = precision});
    // Gives null when memory runs out, which the caller reports.
    Planes planes(opj_image_create(layout.size(), layout.data(), OPJ_CLRSPC_SRGB), opj_image_destroy);
    if (!planes) return planes;
    // Creating the image does not set its extent, yet the encoder takes the picture's size from
    // it.
    planes->x1 = width;
    planes->y1 = height;
    for (unsigned channel = 0; channel < planes->numcomps; ++channel) {
        // Makes the library mark this component as opacity in the file, not as a fourth colour.
        planes->comps[channel].alpha = channel == Image::alphaChannel;
        for (std::size_t pixel = 0; pixel < image.pixels.size() / Image::channels; ++pixel)
            planes->comps[channel].data[pixel] = image.pixels[pixel * Image::channels + channel];
    }
    return planes;
}

}  // namespace

// Only the codestream is decoded: a palette in the file around it could multiply the components.
Result<Picture> decodeJpeg2000(ByteView data, std::int64_t pixelsMax, int longerSideMin) {
    const Codestream codestream = TRY(checkedCodestream(data, pixelsMax));
    const unsigned times = timesSmaller(codestream.width, codestream.height, longerSideMin);
    // The whole part of the binary logarithm: 5 times smaller gives 2 halvings, a quarter of each
    // side. The library can leave out no more levels than the codestream has in every part.
    const int halvings = std::min<int>(codestream.levels, std::bit_width(times) - 1);
    // Rounds up as the format does: a side of 1001 halved twice is 251.
    const auto halved = [&](int side) { return ((side - 1) >> halvings) + 1; };
    // Too few levels can leave the picture large although a small one was asked for, so the size
    // that will really come out has its own limit.
    if (times > 1) TRY(checkSize(halved(codestream.width), halved(codestream.height), undividedPixelsMax));
    MemoryFile file{Bytes(codestream.data.begin(), codestream.data.end())};
    const CodecStream stream = file.open(MemoryFile::Use::read);
    // The boxes around the codestream are already cut away, so this is the codec for the bare
    // form.
    const Codec codec(opj_create_decompress(OPJ_CODEC_J2K), opj_destroy_codec);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    parameters.cp_reduce = halvings;

    opj_image_t* read = nullptr;
    const bool understood =
        opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &read);
    // Taken over before success is checked, so that an image made by a failed read is freed too.
    // Null is fine here.
    const Planes planes(read, opj_image_destroy);
    if (!understood || !opj_decode(codec.get(), stream.get(), read) || !opj_end_decompress(codec.get(), stream.get()))
        return broken("JPEG 2000");
    return Picture{TRY(interleaved(*planes))};
}

Result<Bytes> encodeJpeg2000(const Image& image, std::optional<std::size_t> size) {
    const Planes planes = planesOf(image);
    if (!planes) return posixError(posix::noMemory);

    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    // Each resolution after the first halves the picture, so the shorter side sets the limit: 16
    // allows 5, a single pixel 1, and from 32 on it is 6.
    parameters.numresolution = std::min<int>(resolutionsMax, std::bit_width(std::min(planes->x1, planes->y1)));
    // The colour transform needs three components, and planesOf makes at least that many.
    parameters.tcp_mct = 1;
    parameters.tcp_numlayers = 1;
    parameters.cp_disto_alloc = 1;
    // A ratio of 1 or less loses nothing.
    if (size) parameters.tcp_rates[0] = 1.0 * image.width * image.height * planes->numcomps / *size;

    MemoryFile file;
    const CodecStream stream = file.open(MemoryFile::Use::write);
    const Codec codec(opj_create_compress(OPJ_CODEC_JP2), opj_destroy_codec);
    if (!opj_setup_encoder(codec.get(), &parameters, planes.get()) ||
        !opj_start_compress(codec.get(), planes.get(), stream.get()) || !opj_encode(codec.get(), stream.get()) ||
        !opj_end_compress(codec.get(), stream.get()))
        return broken("JPEG 2000");
    // A member is not moved by itself on return. Ending the compression has already flushed the
    // stream into it.
    return std::move(file.data);
}

}  // namespace formats
