#include "platform/testing/TestWorld.h"

#include <cstdlib>

#include "platform/testing/TestHost.h"

namespace {

constexpr std::uintmax_t memoryFolderRoomMin = 1 << 30;

// In memory where there is room, since settings are synced to disk at each write.
Path makeWorldFolder() {
    const Path inMemory = "/dev/shm";
    std::error_code problem;
    const bool usable =
        space(inMemory, problem).available >= memoryFolderRoomMin && !problem && access(inMemory.c_str(), W_OK) == 0;
    std::string name = (usable ? inMemory : std::filesystem::temp_directory_path()) / "vuvidir-XXXXXX";
    if (!mkdtemp(name.data())) fatal(errnoError(errno, name).text);
    return name;
}

}  // namespace

TestWorld::TestWorld(std::uint64_t seed) : seed(seed), engine(seed), folder_(makeWorldFolder()) {}

TestWorld::~TestWorld() {
    for (const auto& device : devices_) device->halt();
    for (const auto& device : devices_) device->host_.reset();
    devices_.clear();
    std::error_code ignored;
    remove_all(folder_, ignored);
}

TestDevice& TestWorld::addDevice(std::string name) {
    const Path folder = folder_ / (std::to_string(devices_.size()) + "-" + name);
    *makeFolders(folder);
    const std::uint64_t deviceSeed = Random(Random(seed).number() + devices_.size()).number();
    return *devices_.emplace_back(new TestDevice(*this, std::move(name), folder, deviceSeed));
}

Manifest builtManifest(std::string_view identifier) {
    static const std::vector<Manifest> all = [] {
        std::vector<Manifest> manifests;
        for (const char* name : {"manifests", "test-manifests"})
            if (const Path folder = Path(BIN_DIR) / name; exists(folder))
                for (Manifest& manifest : *Manifest::readFolder(folder)) manifests.push_back(std::move(manifest));
        return manifests;
    }();
    for (const Manifest& manifest : all)
        if (manifest.identifier == identifier) return manifest;
    fatal("the build has no manifest for " + std::string(identifier));
}
