#include <png.h>

#include <algorithm>

#include "platform/media/Formats.h"

namespace formats {
namespace {

// The library leaves by longjmp on an error, so the functions that call setjmp own nothing.
class PngReader {
public:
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

    bool readPixels(Image& image) {
        if (setjmp(png_jmpbuf(png_))) return false;
        png_set_expand(png_);
        png_set_scale_16(png_);
        png_set_gray_to_rgb(png_);
        png_set_add_alpha(png_, Image::opaque, PNG_FILLER_AFTER);
        const int passes = png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        for (int pass = 0; pass < passes; ++pass)
            for (int y = 0; y < image.height; ++y) png_read_row(png_, image.at(0, y), nullptr);
        return true;
    }

    Bytes colourProfile() const {
        png_charp name;
        png_bytep profile;
        png_uint_32 size;
        int compression;
        if (!png_get_iCCP(png_, info_, &name, &compression, &profile, &size)) return {};
        return Bytes(profile, profile + size);
    }

private:
    static void read(png_structp png, png_bytep into, std::size_t size) {
        ByteView& rest = *static_cast<ByteView*>(png_get_io_ptr(png));
        if (size > rest.size()) png_longjmp(png, 1);
        std::copy_n(rest.begin(), size, into);
        rest = rest.subspan(size);
    }

    ByteView rest_;
    png_structp png_ = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_structp png, png_const_charp) { png_longjmp(png, 1); },
        [](png_structp, png_const_charp) {});
    png_infop info_ = png_create_info_struct(png_);
};

}  // namespace

Result<Picture> decodePng(ByteView data, std::int64_t pixelsMax) {
    PngReader reader(data);
    if (!reader.readHeader()) return broken("PNG");
    TRY(checkSize(reader.width(), reader.height(), pixelsMax));
    Picture picture{Image::blank(reader.width(), reader.height()), reader.colourProfile()};
    if (!reader.readPixels(picture.image)) return broken("PNG");
    return picture;
}

Result<Bytes> encodePng(const Image& image) {
    png_image png{.version = PNG_IMAGE_VERSION,
                  .width = static_cast<png_uint_32>(image.width),
                  .height = static_cast<png_uint_32>(image.height),
                  .format = PNG_FORMAT_RGBA};
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
    Bytes data(size);
    if (!png_image_write_to_memory(&png, data.data(), &size, 0, image.pixels.data(), 0, nullptr)) return broken("PNG");
    return Bytes(data.begin(), data.begin() + size);
}

}  // namespace formats
