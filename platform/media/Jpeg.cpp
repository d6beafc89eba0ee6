/*
 * Turns JPEG data into RGBA pictures and back with libjpeg. Decoding runs in a fixed order: the
 * header is read, the size it names is checked, a scale is chosen, and only then is the image
 * made, in the output size that the library has worked out, and filled row by row. Encoding does
 * all its steps in one call. The reader and the writer own the library's state and buffers, so
 * that these are freed however a step ends.
 */
#include <bit>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>

#include "platform/media/Formats.h"
#include "platform/media/ImageCodec.h"

// Needs the declarations of <cstdio>.
#include <jpeglib.h>

namespace formats {
namespace {

constexpr int cameraMarker = JPEG_APP0 + 1, profileMarker = JPEG_APP0 + 2, markerSizeMax = 0xffff;
// Each scan is a pass over the whole picture, however few bytes it has.
constexpr int scansMax = 100;
// Scans times pixels are limited too: a picture of photoPixelsMax pixels may have 16 scans, one of
// a quarter of that 64. From 16 hundredths of it downwards scansMax decides.
constexpr std::int64_t scannedPixelsMax = 16 * photoPixelsMax;

// The library leaves by longjmp on an error, so the functions that call setjmp own nothing. Its warnings are about
// damaged data, and count as errors.
struct Errors : jpeg_error_mgr {
    // The defaults come first, since they would overwrite the two handlers set below.
    Errors() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr jpeg) { std::longjmp(static_cast<Errors*>(jpeg->err)->way, 1); };
        // Levels from 0 upwards are trace messages and are dropped.
        emit_message = [](j_common_ptr jpeg, int level) {
            if (level < 0) jpeg->err->error_exit(jpeg);
        };
    }
    // Each function that calls the library sets this anew, because a jump into a function that has
    // returned is undefined.
    std::jmp_buf way;
};

// The library's struct starts zeroed, so destroying it does no harm even if its creation failed.
struct JpegReader {
    ~JpegReader() {
        jpeg_destroy_decompress(&jpeg);
        std::free(profile);
    }

    bool readHeader(ByteView data) {
        if (setjmp(errors.way)) return false;
        jpeg_create_decompress(&jpeg);
        // Creating the decompressor clears all of the struct but its error handler, so this can't
        // be set earlier.
        jpeg.progress = &progress;
        jpeg_mem_src(&jpeg, data.data(), data.size());
        // The library drops such markers unless it is told to keep them before it reads the
        // header.
        jpeg_save_markers(&jpeg, cameraMarker, markerSizeMax);
        jpeg_save_markers(&jpeg, profileMarker, markerSizeMax);
        jpeg_read_header(&jpeg, TRUE);
        // Without a profile the pointer stays null and the size 0, which gives an empty profile
        // later. The buffer comes from malloc, hence the free in the destructor.
        jpeg_read_icc_profile(&jpeg, &profile, &profileSize);
        return true;
    }

    // The library can make it 2, 4 or 8 times smaller.
    bool shrink(int longerSideMin) {
        if (setjmp(errors.way)) return false;
        const int times = timesSmaller(jpeg.image_width, jpeg.image_height, longerSideMin);
        // Rounded down to a power of two, so that it never shrinks by more than asked: 7 gives 4,
        // 20 gives 8.
        jpeg.scale_denom = std::bit_floor(std::min<unsigned>(times, 8));
        jpeg_calc_output_dimensions(&jpeg);
        return true;
    }

    // The image must have the library's output size, since the rows are written straight into it.
    bool readPixels(Image& image) {
        if (setjmp(errors.way)) return false;
        // Reading the header sets a default here, so this has to follow it.
        jpeg.out_color_space = JCS_EXT_RGBA;
        jpeg_start_decompress(&jpeg);
        while (jpeg.output_scanline < jpeg.output_height) {
            JSAMPROW row = image.at(0, jpeg.output_scanline);
            jpeg_read_scanlines(&jpeg, &row, 1);
        }
        return true;
    }

    // Other kinds of data use the same marker, so the content has to start with "Exif". The first
    // match counts.
    Bytes cameraData() const {
        for (jpeg_saved_marker_ptr marker = jpeg.marker_list; marker; marker = marker->next) {
            const std::string_view content = asText(ByteView(marker->data, marker->data_length));
            if (marker->marker == cameraMarker && content.starts_with("Exif")) return toBytes(content);
        }
        return {};
    }

    Errors errors;
    jpeg_progress_mgr progress{.progress_monitor = [](j_common_ptr jpeg) {
        // The product of the sides can exceed 31 bits, hence the wider type.
        const auto& reader = *reinterpret_cast<j_decompress_ptr>(jpeg);
        const std::int64_t pixels = std::int64_t{reader.image_width} * reader.image_height;
        if (reader.input_scan_number > std::min<std::int64_t>(scansMax, scannedPixelsMax / pixels))
            jpeg->err->error_exit(jpeg);
    }};
    // It points to the errors in the same object, so a reader must not be copied or moved.
    jpeg_decompress_struct jpeg{.err = &errors};
    JOCTET* profile = nullptr;
    unsigned profileSize = 0;
};

struct JpegWriter {
    ~JpegWriter() {
        jpeg_destroy_compress(&jpeg);
        std::free(data);
    }

    bool write(const Image& image, ByteView cameraData, int quality) {
        if (setjmp(errors.way)) return false;
        jpeg_create_compress(&jpeg);
        jpeg_mem_dest(&jpeg, &data, &size);
        jpeg.image_width = image.width;
        jpeg.image_height = image.height;
        jpeg.input_components = Image::channels;
        jpeg.in_color_space = JCS_EXT_RGBA;
        jpeg_set_defaults(&jpeg);
        jpeg_set_quality(&jpeg, quality, TRUE);
        // JFIF and Exif both want to be the first segment, so only one is written. The defaults
        // above set this field and must come first.
        jpeg.write_JFIF_header = cameraData.empty();
        jpeg_start_compress(&jpeg, TRUE);
        // The library takes extra markers only between the start and the first row. Data too long
        // for one marker are an error.
        if (!cameraData.empty()) jpeg_write_marker(&jpeg, cameraMarker, cameraData.data(), cameraData.size());
        while (jpeg.next_scanline < jpeg.image_height) {
            JSAMPROW row = const_cast<JSAMPROW>(image.at(0, jpeg.next_scanline));
            jpeg_write_scanlines(&jpeg, &row, 1);
        }
        // Only now do `data` and `size` describe the whole file.
        jpeg_finish_compress(&jpeg);
        return true;
    }

    Errors errors;
    jpeg_compress_struct jpeg{.err = &errors};
    unsigned char* data = nullptr;
    unsigned long size = 0;
};

}  // namespace

Result<Picture> decodeJpeg(ByteView data, std::int64_t pixelsMax, int longerSideMin) {
    JpegReader reader;
    if (!reader.readHeader(data)) return broken("JPEG");
    // The limit holds for the full size in the file, even if a much smaller picture is wanted.
    TRY(checkSize(reader.jpeg.image_width, reader.jpeg.image_height, pixelsMax));
    if (!reader.shrink(longerSideMin)) return broken("JPEG");
    Picture picture{Image::blank(reader.jpeg.output_width, reader.jpeg.output_height),
                    Bytes(reader.profile, reader.profile + reader.profileSize), reader.cameraData()};
    if (!reader.readPixels(picture.image)) return broken("JPEG");
    return picture;
}

Result<Bytes> encodeJpeg(const Image& image, ByteView cameraData, int quality) {
    JpegWriter writer;
    if (!writer.write(image, cameraData, quality)) return broken("JPEG");
    // A copy, because the writer frees its buffer on return.
    return Bytes(writer.data, writer.data + writer.size);
}

}  // namespace formats
