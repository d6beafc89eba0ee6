#include "platform/settings/SettingsFile.h"

#include "platform/values/PropertyList.h"

Dictionary SettingsFile::read() const {
    const auto data = readFile(path_);
    return data ? plist::readDictionary(*data).valueOr({}) : Dictionary{};
}

Result<void> SettingsFile::update(const std::function<void(Dictionary&)>& change) const {
    TRY(makeFolders(path_.parent_path()));
    const Descriptor lock = TRY(lockFile(path_.parent_path() / ("." + path_.filename().native() + ".lock")));

    // A file that cannot be read just now must not be replaced by an empty one; one that is damaged may.
    const auto data = readFile(path_);
    if (!data && !data.error().is(posix::domain, posix::noSuchFile)) return data.error();
    const Dictionary before = data ? plist::readDictionary(*data).valueOr({}) : Dictionary{};

    Dictionary after = before;
    change(after);
    if (after == before) return {};
    const Bytes written = TRY(plist::write(std::move(after)));
    return replaceFile(path_, written);
}

Result<void> SettingsFile::set(std::string_view key, Value value) const {
    if (value.isNull() && !read().contains(key)) return {};
    return update([&](Dictionary& settings) {
        if (value.isNull())
            settings.erase(key);
        else
            settings[key] = std::move(value);
    });
}
