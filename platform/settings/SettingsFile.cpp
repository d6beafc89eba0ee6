#include "platform/settings/SettingsFile.h"

#include <sys/stat.h>

#include <ctime>
#include <deque>

#include "platform/log/Log.h"
#include "platform/values/HiddenMutex.h"
#include "platform/values/PropertyList.h"

namespace {

constexpr Log settingsLog{"settings"};

using Moment = std::pair<std::time_t, long>;

Moment moment(const timespec& time) { return {time.tv_sec, time.tv_nsec}; }

// No two contents of a path share one, once the clock that dates files has ticked after the change.
struct Version {
    dev_t disk;
    ino_t file;
    Moment changed;

    bool operator==(const Version&) const = default;
};

struct KeptFile {
    Path path;
    Version version;
    std::shared_ptr<const Dictionary> settings;
};

struct KeptFiles {
    static constexpr std::size_t countMax = 32;

    HiddenMutex mutex;
    std::deque<KeptFile> files;  // the newest first
};

}  // namespace

Result<Dictionary> SettingsFile::load() const {
    const Result<Bytes> data = readFile(path_);
    if (data.error().is(posix::domain, posix::noSuchFile)) return Dictionary{};
    if (!data) return data.error();
    Result<Dictionary> settings = plist::readDictionary(*data);
    if (settings || whenDamaged_ == WhenDamaged::startAfresh) return std::move(settings).valueOr({});
    return damagedFile(path_);
}

Dictionary SettingsFile::read() const {
    Result<Dictionary> settings = load();
    if (!settings) settingsLog.error("### Cannot read settings: %{public}s", settings.error().text);
    return std::move(settings).valueOr({});
}

Result<std::shared_ptr<const Dictionary>> SettingsFile::loadKept() const {
    static KeptFiles& kept = *new KeptFiles;  // other threads may still read at the exit
    static const auto nothing = std::make_shared<const Dictionary>();

    timespec now;
    clock_gettime(CLOCK_REALTIME_COARSE, &now);
    struct stat status {};
    const int problem = stat(path_.c_str(), &status) == 0 ? 0 : errno;
    if (problem == ENOENT) return nothing;
    const Version version{status.st_dev, status.st_ino, moment(status.st_ctim)};
    std::shared_ptr<const Dictionary> settings;
    {
        const std::lock_guard lock(kept.mutex);
        for (const KeptFile& file : kept.files) {
            if (file.path.native() != path_.native()) continue;
            takeThrough(file.settings.get());
            settings = file.settings;
            if (file.version == version) return settings;
        }
    }

    Result<Dictionary> loaded = problem ? errnoError(problem, path_.native()) : load();
    if (!loaded) {
        settingsLog.error("### Cannot read settings: %{public}s", loaded.error().text);
        if (!settings) return loaded.error();
        return settings;
    }
    settings = std::make_shared<const Dictionary>(*std::move(loaded));
    if (version.changed >= moment(now)) return settings;
    giveThrough(settings.get());
    const std::lock_guard lock(kept.mutex);
    std::erase_if(kept.files, [&](const KeptFile& file) { return file.path == path_; });
    if (kept.files.size() == KeptFiles::countMax) kept.files.pop_back();
    kept.files.push_front({path_, version, settings});
    return settings;
}

std::shared_ptr<const Dictionary> SettingsFile::readKept() const {
    const auto settings = loadKept();
    return settings ? *settings : std::make_shared<const Dictionary>();
}

Result<void> SettingsFile::update(const std::function<void(Dictionary&)>& change) const {
    TRY(makeFolders(path_.parent_path()));
    const Descriptor lock = TRY(lockFile(path_.parent_path() / ("." + path_.filename().native() + ".lock")));

    const Dictionary before = TRY(load());
    Dictionary after = before;
    change(after);
    if (after == before) return {};
    const Bytes written = TRY(plist::write(std::move(after)));
    return replaceFile(path_, written);
}

Result<void> SettingsFile::set(std::string_view key, Value value) const {
    if (value.isNull() && !TRY(load()).contains(key)) return {};
    return update([&](Dictionary& settings) {
        if (value.isNull())
            settings.erase(key);
        else
            settings[key] = std::move(value);
    });
}
