#include "platform/settings/UrgentFacts.h"

#include <fcntl.h>

#include "platform/values/PropertyList.h"

namespace {

constexpr std::size_t fileSize = 512;  // a disk writes so much whole or not at all

Result<void> overwrite(const Path& path, ByteView content) {
    const Descriptor file = TRY(openFile(path, O_WRONLY));
    TRY(writeAll(file.get(), content));
    return fdatasync(file.get()) == 0 ? Error() : errnoError(errno, path.native());
}

}  // namespace

std::shared_ptr<const Dictionary> UrgentFacts::read() const {
    const SettingsFile file(path_);
    auto facts = file.loadKept();
    if (!facts) facts = file.loadKept();  // it may have been half overwritten
    return facts ? *facts : std::make_shared<const Dictionary>(whenUnreadable_);
}

Result<void> UrgentFacts::set(const Dictionary& changes, Dictionary others) const {
    TRY(makeFolders(path_.parent_path()));
    const Descriptor turn = TRY(lockFile(path_.parent_path() / ".urgent-facts.lock"));
    const Result<Dictionary> before = SettingsFile(path_).load();
    Dictionary after = std::move(others);
    after.merge(before ? *before : whenUnreadable_);
    after.merge(changes);
    std::error_code problem;
    if (before && after == *before && exists(path_, problem)) return {};

    Bytes content = TRY(plist::write(std::move(after), plist::Format::xml));  // which may end in empty lines
    if (content.size() > fileSize) return posixError(posix::messageTooLong);
    content.resize(fileSize, '\n');
    const Result<void> replaced = replaceFile(path_, content);
    if (replaced || overwrite(path_, content)) return {};
    const bool isFull = replaced.error().is(posix::domain, posix::noSpace);
    return isFull && truncate(log_.c_str(), 0) == 0 ? replaceFile(path_, content) : replaced;
}
