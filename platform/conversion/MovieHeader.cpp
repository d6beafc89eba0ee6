#include "platform/conversion/MovieHeader.h"

#include <fcntl.h>

namespace {

// A movie is a row of boxes, each with its size and kind in front; many hold further boxes. Reads only those fronts.
class MovieBoxes {
public:
    struct Content {
        std::uint64_t begin = 0, end = UINT64_MAX;
    };

    explicit MovieBoxes(Descriptor file) : file_(std::move(file)) {}

    Bytes read(std::uint64_t position, std::size_t sizeMax) const {
        Bytes data(sizeMax);
        data.resize(std::max<ssize_t>(0, pread(file_.get(), data.data(), data.size(), position)));
        return data;
    }

    // The boxes of the last kind, inside those of the kind before it, and so on.
    std::vector<Content> find(Content outer, std::initializer_list<std::string_view> kinds) {
        std::vector<Content> found{outer};
        for (const std::string_view kind : kinds)
            for (const Content parent : std::exchange(found, {})) addChildren(parent, kind, found);
        return found;
    }

private:
    void addChildren(Content parent, std::string_view kind, std::vector<Content>& found) {
        constexpr std::size_t shortSize = 8, longSize = 16;
        constexpr int childrenMax = 64;
        std::uint64_t position = parent.begin;
        for (int child = 0; child < childrenMax && position < parent.end && readsLeft_-- > 0; ++child) {
            const Bytes front = read(position, longSize);
            if (front.size() < longSize) return;
            const std::uint64_t given = readBigEndian(ByteView(front).first(4)), rest = parent.end - position;
            const std::size_t frontSize = given == 1 ? longSize : shortSize;
            const std::uint64_t size = given == 1   ? readBigEndian(ByteView(front).subspan(shortSize))
                                       : given == 0 ? rest
                                                    : given;
            if (size < frontSize || size > rest) return;
            if (asText(front).substr(4, 4) == kind) found.push_back({position + frontSize, position + size});
            position += size;
        }
    }

    const Descriptor file_;
    int readsLeft_ = 4096;
};

// "mvhd" holds version, flags, two dates, ticks in a second, duration. Version 1 has long dates and a long duration.
double secondsOf(MovieBoxes& boxes) {
    constexpr std::size_t fieldsSizeMax = 32;
    const auto found = boxes.find({}, {"moov", "mvhd"});
    const Bytes fields = found.empty() ? Bytes() : boxes.read(found.front().begin, fieldsSizeMax);
    if (fields.size() < fieldsSizeMax) return 0;
    const std::size_t numberSize = fields[0] == 1 ? 8 : 4;
    const ByteView times = ByteView(fields).subspan(4 + 2 * numberSize);
    const auto ticksPerSecond = static_cast<double>(readBigEndian(times.first(4)));
    return ticksPerSecond > 0 ? static_cast<double>(readBigEndian(times.subspan(4, numberSize))) / ticksPerSecond : 0;
}

// "stsd" holds version, flags and a count, then a box for each format of its track.
bool hasHEVCTrack(MovieBoxes& boxes) {
    for (MovieBoxes::Content formats : boxes.find({}, {"moov", "trak", "mdia", "minf", "stbl", "stsd"})) {
        formats.begin += 8;
        if (!boxes.find(formats, {"hvc1"}).empty() || !boxes.find(formats, {"hev1"}).empty()) return true;
    }
    return false;
}

}  // namespace

MovieHeader MovieHeader::of(const Path& movie) {
    auto file = openFile(movie, O_RDONLY | O_NONBLOCK);
    if (!file) return {};
    MovieBoxes boxes(*std::move(file));
    return {.hasHEVC = hasHEVCTrack(boxes), .seconds = secondsOf(boxes)};
}
