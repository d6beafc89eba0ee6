/*
 * Decodes PNG data into RGBA pixels through libpng, and encodes them again. decodePng() reads the
 * header, checks the size before it allocates pixels, and then takes one of two ways: reducing row
 * by row through a narrow band, or reading the picture whole. PngReader has to be used in that
 * order, readHeader() first and one readPixels() after it. Errors inside the library come back as
 * false from these methods.
 */
#include <png.h>

#include <algorithm>

#include "platform/media/Formats.h"

namespace formats {
namespace {

// The library leaves by longjmp on an error, so the functions that call setjmp own nothing.
class PngReader {
public:
    // The library keeps the address of rest_, so a reader must stay where it was made, and the
    // data must outlive it.
    explicit PngReader(ByteView data) : rest_(data) { png_set_read_fn(png_, &rest_, read); }
    ~PngReader() { png_destroy_read_struct(&png_, &info_, nullptr); }

    std::uint32_t width() const { return png_get_image_width(png_, info_); }
    std::uint32_t height() const { return png_get_image_height(png_, info_); }

    bool readHeader() {
        if (setjmp(png_jmpbuf(png_))) return false;
        // Compressed texts could unfold to gigabytes.
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, reinterpret_cast<png_const_bytep>("zTXt\0iTXt"), 2);
        png_read_info(png_, info_);
        return true;
    }

    bool isInterlaced() const { return png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE; }

    // An interlaced picture takes seven passes, each adding pixels to the rows that the earlier
    // ones left, so the whole image must be kept between them.
    bool readPixels(Image& image) {
        if (setjmp(png_jmpbuf(png_))) return false;
        const int passes = beginPixels();
        for (int pass = 0; pass < passes; ++pass)
            for (int y = 0; y < image.height; ++y) png_read_row(png_, image.at(0, y), nullptr);
        return true;
    }

    // As many times smaller as the band has rows.
    bool readPixels(Image& image, Image& band) {
        if (setjmp(png_jmpbuf(png_))) return false;
        beginPixels();
        const int times = band.height;
        for (int y = 0; y < image.height; ++y) {
            for (int row = 0; row < times; ++row) png_read_row(png_, band.at(0, row), nullptr);
            for (int x = 0; x < image.width; ++x) average(band, x * times, (x + 1) * times, 0, times, image.at(x, y));
        }
        return true;
    }

    Bytes colourProfile() const {
        png_charp name;
        png_bytep profile;
        png_uint_32 size;
        int compression;
        if (!png_get_iCCP(png_, info_, &name, &compression, &profile, &size)) return {};
        // Copied because the library owns the profile and frees it with the reader.
        return Bytes(profile, profile + size);
    }

private:
    // Brings every kind of PNG to four channels of 8 bits, the layout of Image.
    // png_read_update_info() puts the requests above it into effect, so it has to come last.
    int beginPixels() {
        png_set_expand(png_);
        png_set_scale_16(png_);
        png_set_gray_to_rgb(png_);
        png_set_add_alpha(png_, Image::opaque, PNG_FILLER_AFTER);
        const int passes = png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        return passes;
    }

    static void read(png_structp png, png_bytep into, std::size_t size) {
        ByteView& rest = *static_cast<ByteView*>(png_get_io_ptr(png));
        // The library expects exactly size bytes and has no result for fewer, so data that ends
        // early leaves by the jump.
        if (size > rest.size()) png_longjmp(png, 1);
        std::copy_n(rest.begin(), size, into);
        rest = rest.subspan(size);
    }

    ByteView rest_;
    // Declared before info_, which is made from it. The second function keeps warnings off the
    // standard error output.
    png_structp png_ = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp png, png_const_charp) { png_longjmp(png, 1); },
        [](png_structp, png_const_charp) {});
    png_infop info_ = png_create_info_struct(png_);
};

}  // namespace

Result<Picture> decodePng(ByteView data, std::int64_t pixelsMax, int longerSideMin) {
    PngReader reader(data);
    if (!reader.readHeader()) return broken("PNG");
    const int width = reader.width(), height = reader.height();
    TRY(checkSize(width, height, pixelsMax));
    // Never more than either side, so that the divisions below leave at least one pixel: 900 by 3
    // is divided by 3 at most.
    const int times = std::min({timesSmaller(width, height, longerSideMin), width, height});
    Picture picture{.colourProfile = reader.colourProfile()};
    bool isRead = false;
    if (times > 1 && !reader.isInterlaced()) {
        TRY(checkSize(width, times, undividedPixelsMax));
        Image band = Image::blank(width, times);
        picture.image = Image::blank(width / times, height / times);
        isRead = reader.readPixels(picture.image, band);
    } else {
        // A smaller picture was wanted, but interlacing forces a whole one into memory, so a limit
        // of its own applies.
        if (times > 1) TRY(checkSize(width, height, undividedPixelsMax));
        picture.image = Image::blank(width, height);
        isRead = reader.readPixels(picture.image);
    }
    if (!isRead) return broken("PNG");
    return picture;
}

Result<Bytes> encodePng(const Image& image) {
    png_image png{.version = PNG_IMAGE_VERSION,
                  .width = static_cast<png_uint_32>(image.width),
                  .height = static_cast<png_uint_32>(image.height),
                  .format = PNG_FORMAT_RGBA};
    // An upper bound for the buffer. The call below replaces size with the number of bytes
    // written, to which the copy is cut.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
    Bytes data(size);
    if (!png_image_write_to_memory(&png, data.data(), &size, 0, image.pixels.data(), 0, nullptr)) return broken("PNG");
    return Bytes(data.begin(), data.begin() + size);
}

}  // namespace formats
