#include "platform/conversion/MovieHeader.h"

#include <fcntl.h>

namespace {

Bytes readAt(const Descriptor& file, std::uint64_t position, std::size_t sizeMax) {
    Bytes data(sizeMax);
    data.resize(std::max<ssize_t>(0, pread(file.get(), data.data(), data.size(), position)));
    return data;
}

// A movie is a row of boxes, each with its size and kind in front. The box "moov" describes the tracks.
Bytes startOfMovieBox(const Path& movie) {
    constexpr std::size_t headerSize = 8, longHeaderSize = 16, searchedSizeMax = 1 << 20;
    constexpr int boxesMax = 64;
    const auto file = openFile(movie, O_RDONLY | O_NONBLOCK);
    std::uint64_t position = 0;
    for (int box = 0; file && box < boxesMax; ++box) {
        const Bytes header = readAt(*file, position, longHeaderSize);
        if (header.size() < longHeaderSize) break;
        std::uint64_t size = readBigEndian(ByteView(header).first(4));
        if (size == 1) size = readBigEndian(ByteView(header).subspan(headerSize));
        if (asText(header).substr(4, 4) == "moov")
            return readAt(*file, position, std::min<std::uint64_t>(size, searchedSizeMax));
        position += size;
    }
    return {};
}

// After "mvhd": version, flags, two dates, ticks in a second, duration. Version 1 has long dates and a long duration.
double secondsOf(ByteView box) {
    constexpr std::size_t fieldsSizeMax = 36;
    const std::size_t start = asText(box).find("mvhd");
    if (start == std::string_view::npos || box.size() < start + fieldsSizeMax) return 0;
    const std::size_t numberSize = box[start + 4] == 1 ? 8 : 4;
    const ByteView times = box.subspan(start + 8 + 2 * numberSize);
    const auto ticksPerSecond = static_cast<double>(readBigEndian(times.first(4)));
    return ticksPerSecond > 0 ? static_cast<double>(readBigEndian(times.subspan(4, numberSize))) / ticksPerSecond : 0;
}

}  // namespace

MovieHeader MovieHeader::of(const Path& movie) {
    const Bytes box = startOfMovieBox(movie);
    const auto names = [&](std::string_view codec) { return asText(box).find(codec) != std::string_view::npos; };
    return {.hasHEVC = names("hvc1") || names("hev1"), .seconds = secondsOf(box)};
}
