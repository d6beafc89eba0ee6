// A stranger's archive, cpio or zip by the first byte, is unpacked into a folder beside a file that must stay as it is.
#include <filesystem>
#include <fstream>

#include "platform/archive/ArchiveCopier.h"
#include "platform/values/Check.h"

namespace {

struct Silent final : ArchiveObserver {
    void fileProgress(const std::string&, std::int64_t) override {}
    void fileFinished(const std::string&, ArchiveEntry::Type, std::int64_t) override {}
    void fileError(const std::string&, const Error&) override {}
    void fileConflict(const std::string&) override {}
    void fatalError(const Error&) override {}
    void fatalFileError(const std::string&, const Error&) override {}
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    static const Path home = std::filesystem::temp_directory_path() / ("fuzz-archive-" + std::to_string(getpid()));
    const Path inside = home / "inside";
    std::filesystem::create_directories(inside);
    std::ofstream(home / "neighbour") << "as it was";

    ByteView rest(data + 1, size - 1);
    Silent observer;
    const auto input = [&]() -> Result<ByteView> { return std::exchange(rest, {}); };
    static_cast<void>(
        ArchiveCopier(observer).extract(input, data[0] % 2 ? ArchiveFormat::zip : ArchiveFormat::cpio, inside));

    std::string content;
    std::getline(std::ifstream(home / "neighbour"), content);
    CHECK(content == "as it was");
    CHECK(std::distance(std::filesystem::directory_iterator(home), {}) == 2);
    std::filesystem::remove_all(home);
    return 0;
}
