#include "messaging/parleyd/pictures/PictureFolder.h"

#include "messaging/parleyd/pictures/PictureCache.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"

namespace {
constexpr const char* pictureNameMapName = "PictureNameMap.plist";
}

PictureFolder::PictureFolder() : worker_(Program::current().makeQueue("com.velmar.parleyd.picture-cache")) {}

std::optional<Path> PictureFolder::path() {
    if (invalid_ || !enabled) return std::nullopt;
    const Path folder = Device::current().folder / kPictureCachePath;
    if (makeFolders(folder)) return folder;
    warning_log.warning("PictureCache: Couldn't create path to %@", folder);
    invalid_ = true;
    return std::nullopt;
}

std::optional<Path> PictureFolder::pathForKey(const std::string& key) {
    const bool isHexadecimal = !key.empty() && key.find_first_not_of("0123456789abcdefABCDEF") == key.npos;
    const std::optional<Path> folder = isHexadecimal ? path() : std::nullopt;
    return folder ? std::optional(*folder / (key + ".jpg")) : std::nullopt;
}

std::optional<Path> PictureFolder::mapPath() {
    const std::optional<Path> folder = path();
    return folder ? std::optional(*folder / pictureNameMapName) : std::nullopt;
}

std::vector<Path> PictureFolder::pictureFiles() {
    std::vector<Path> files;
    std::error_code problem;
    for (std::filesystem::directory_iterator entry(path().value_or(""), problem), end; entry != end;
         entry.increment(problem))
        if (!entry->is_directory(problem) && entry->path().filename() != pictureNameMapName)
            files.push_back(entry->path());
    return files;
}

bool PictureFolder::has(const std::string& key) {
    std::error_code missing;
    return onTheirWay_.contains(key) || exists(pathForKey(key).value_or(""), missing);
}

std::optional<Bytes> PictureFolder::read(const std::string& key) {
    if (const auto pending = onTheirWay_.find(key); pending != onTheirWay_.end()) return *pending->second;
    Result<Bytes> data = readFile(pathForKey(key).value_or(""));
    return data ? std::optional(*std::move(data)) : std::nullopt;
}

void PictureFolder::write(const std::string& key, Bytes data) {
    const std::optional<Path> file = pathForKey(key);
    if (!file) return;
    const auto pending = onTheirWay_[key] = std::make_shared<const Bytes>(std::move(data));
    const Task written = lifetime_.guard([this, key, pending] {
        if (const auto latest = onTheirWay_.find(key); latest != onTheirWay_.end() && latest->second == pending)
            onTheirWay_.erase(latest);
    });
    worker_->async([file, pending, written] {
        Program& program = Program::current();
        program.engine.blocking([&] { (void)replaceFile(*file, *pending); });
        program.mainQueue->async(written);
    });
}

void PictureFolder::remove(Path file) {
    worker_->async([file = std::move(file)] {
        if (std::error_code problem; std::filesystem::remove(file, problem))
            pictureCache_log.info("Deleting %@", file.filename());
    });
}
