// A stranger's archive is unpacked into a folder beside a file that must stay as it is.
#include <filesystem>
#include <fstream>

#include "platform/archive/ArchiveCopier.h"
#include "platform/archive/ArchiveWriter.h"
#include "platform/values/Check.h"
#include "tests/fuzz/Readers.h"

namespace {

// Progress and errors are ignored, because the check is on what the disk holds afterwards and a
// refused archive is a fine outcome.
struct Silent final : ArchiveObserver {
    void fileProgress(const std::string&, std::int64_t) override {}
    void fileFinished(const std::string&, const std::string&, ArchiveEntry::Type, std::int64_t) override {}
    void fileError(const std::string&, const Error&) override {}
    void fatalError(const Error&) override {}
    void fatalFileError(const std::string&, const Error&) override {}
};

template <ArchiveFormat format>
void unpack(ByteView bytes) {
    // The process id keeps fuzzers that run side by side out of each other's folders. The formats
    // share this path within a process, which works because each run removes it at its end.
    static const Path home = std::filesystem::temp_directory_path() / ("fuzz-archive-" + std::to_string(getpid()));
    const Path inside = home / "inside";
    std::filesystem::create_directories(inside);
    std::ofstream(home / "neighbour") << "as it was";

    Silent observer;
    // The exchange hands over the whole input on the first call and leaves an empty view for later
    // calls.
    static_cast<void>(ArchiveCopier(observer).extract([&]() -> Result<ByteView> { return std::exchange(bytes, {}); },
                                                      format, inside));

    std::string content;
    std::getline(std::ifstream(home / "neighbour"), content);
    CHECK(content == "as it was");
    // Only "inside" and "neighbour" may be there. A third name would mean that an entry such as
    // "../x" was created outside the target folder.
    CHECK(std::distance(std::filesystem::directory_iterator(home), {}) == 2);
    std::filesystem::remove_all(home);
}

Bytes exampleOf(ArchiveFormat format) {
    using enum ArchiveEntry::Type;
    // The writer's callback appends to this buffer, so it is complete only after close. The
    // declared size of 1 matches the single byte "c".
    Bytes bytes;
    ArchiveWriter writer(format, [&](ByteView piece) -> Result<void> {
        append(bytes, piece);
        return {};
    });
    *writer.open();
    *writer.beginEntry({.path = "./a", .type = folder, .permissions = 0755});
    *writer.beginEntry({.path = "./a/b", .type = file, .permissions = 0644, .size = 1});
    *writer.write(asBytes("c"));
    *writer.beginEntry({.path = "./d", .type = symbolicLink, .permissions = 0755, .linkTarget = "a/b"});
    *writer.close();
    return bytes;
}

}  // namespace

std::vector<Reader> readers() {
    using enum ArchiveFormat;
    return {
        {unpack<cpio>, {exampleOf(cpio)}}, {unpack<gzipCpio>, {exampleOf(gzipCpio)}}, {unpack<zip>, {exampleOf(zip)}}};
}
