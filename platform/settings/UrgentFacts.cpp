#include "platform/settings/UrgentFacts.h"

#include <fcntl.h>

#include "platform/values/PropertyList.h"

namespace {

constexpr std::size_t room = 4096;

Result<Bytes> filled(const Dictionary& content) {
    Bytes data = TRY(plist::write(content, plist::Format::xml));  // which may end in empty lines
    if (data.size() > room) return posixError(posix::messageTooLong);
    data.resize(room, '\n');
    return data;
}

}  // namespace

Result<std::shared_ptr<const Dictionary>> UrgentFacts::read() const {
    const auto usual = TRY(usual_.loadKept()), urgent = TRY(file().loadKept());
    if (urgent->empty()) return usual;
    Dictionary both = *usual;
    both.merge(*urgent);
    return std::make_shared<const Dictionary>(std::move(both));
}

Result<void> UrgentFacts::set(const Dictionary& changes) const {
    TRY(makeFolders(folder_));
    const Descriptor turn = TRY(lockFile(turnPath()));
    const Result<Dictionary> before = file().load();
    // Only what is damaged is given up: what cannot be read just now may be a lock.
    Dictionary all = before ? *before : TRY(SettingsFile(path(), WhenDamaged::startAfresh).load());
    all.merge(changes);
    const Result<void> stored = usual_.update([&](Dictionary& facts) { facts.merge(all); });
    makeRoom();
    if (!stored) return overwrite(all) ? Result<void>() : stored;
    return before && before->empty() ? Result<void>() : overwrite({});
}

void UrgentFacts::makeRoom() const {
    (void)openFile(turnPath(), O_RDWR | O_CREAT);
    std::error_code problem;
    if (exists(path(), problem)) return;
    const Error error = replaceFile(path(), *filled({})).error();
    if (error.is(posix::domain, posix::noSpace) && truncate(log_.c_str(), 0) == 0)
        (void)replaceFile(path(), *filled({}));
}

Result<void> UrgentFacts::overwrite(const Dictionary& content) const {
    const Descriptor file = TRY(openFile(path(), O_WRONLY));
    TRY(writeAll(file.get(), TRY(filled(content))));
    return fdatasync(file.get()) == 0 ? Error() : errnoError(errno, path().native());
}
