#include "messaging/parleyd/IMDReplayController.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

constexpr Log replay_log{"Replay"};
constexpr const char* databaseSuffixes[] = {"", "-wal", "-shm", ".lock"};
constexpr std::uint64_t replayBatchSize = 50;  // other work gets its turn between two

Result<Descriptor> createExclusively(const Path& path) { return openFile(path, O_WRONLY | O_CREAT | O_EXCL); }

void removeDatabase(const Path& path) {
    for (const char* suffix : databaseSuffixes) unlink((path.native() + suffix).c_str());
}

}  // namespace

IMDReplayController::IMDReplayController(Chatterhub& hub) : hub_(hub) {}

IMDReplayController::~IMDReplayController() = default;

bool IMDReplayController::mayBegin(const Path& database) const {
    if (other_)
        warning_log.warning("A replay or a recording is under way; not beginning another");
    else if (!database.is_absolute())
        warning_log.warning("A replay database needs an absolute path, not %@", database);
    return !other_ && database.is_absolute();
}

bool IMDReplayController::isOwnFile(const Path& file) const {
    const auto belongsTo = [&](const Path& database) {
        return std::ranges::any_of(databaseSuffixes, [&](const char* suffix) {
            std::error_code missing;
            return equivalent(file, database.native() + suffix, missing);
        });
    };
    return belongsTo(hub_.store.file.path) || belongsTo(StoreFile::unprotectedPathOn(hub_.program.device));
}

void IMDReplayController::startRecordingReplayDatabase(Request&, const std::string& path) {
    if (!mayBegin(path)) return;
    if (isOwnFile(path)) return warning_log.warning("Not recording into the message store itself");
    auto store = std::make_unique<Chatterstore>(hub_.program.device, path);
    if (const auto opened = store->file.modificationStamp(); !opened)
        return warning_log.warning("Not recording into %@: %{public}@", path, opened.error());
    other_ = std::move(store);
    hub_.handled = lifetime_.guard([this](const IMItem& item, const IMDChat& chat) { record(item, chat); });
}

void IMDReplayController::record(IMItem item, IMDChat chat) {
    item.rowID = chat.rowID = 0;
    const auto recorded = other_->file.write([&]() -> Result<void> {
        if (TRY(other_->messages.itemWithGUID(item.guid))) return {};
        const IMDChat storedChat = TRY(other_->chats.storeChat(chat));
        const IMItem stored = TRY(other_->messages.storeItem(item));
        return other_->messages.addItem(stored, storedChat);
    });
    if (!recorded) warning_log.warning("A message was not recorded: %{public}@", recorded.error());
}

void IMDReplayController::endRecordingReplayDatabase(Request&) {
    if (copy_) return;
    hub_.handled = nullptr;
    other_ = nullptr;
}

void IMDReplayController::replayMessagesFromDatabasePath(Request&, const std::string& path) {
    if (!mayBegin(path)) return;
    const Path copy = formatText("/tmp/%@-%@", hub_.stringGUID(), Path(path).filename());
    if (const auto copied = copyDatabase(path, copy); !copied) {
        copy_.cancel();
        return warning_log.warning("Not replaying %@: %@", path, copied.error());
    }
    other_ = std::make_unique<Chatterstore>(hub_.program.device, copy);
    replayAfterRow(0);
}

Result<void> IMDReplayController::copyDatabase(const Path& database, const Path& copy) {
    const Descriptor file = TRY(createExclusively(copy));
    copy_ = Subscription([copy] { removeDatabase(copy); });
    TRY(createExclusively(copy.native() + ".lock"));
    if (std::error_code missing; equivalent(database, hub_.store.file.path, missing))
        return hub_.store.file.copyInto(copy);

    TRY(copyFile(database, file));
    for (const std::string suffix : {"-wal", "-shm"}) {
        const Descriptor companion = TRY(createExclusively(copy.native() + suffix));
        (void)copyFile(database.native() + suffix, companion);
    }
    return {};
}

Result<void> IMDReplayController::copyFile(const Path& from, const Descriptor& to) const {
    // To close one of the store's files would drop the locks that this process holds on it.
    if (std::error_code missing; !is_regular_file(from, missing) || isOwnFile(from))
        return posixError(posix::invalidArgument, "no database");
    const Descriptor source = TRY(openFile(from, O_RDONLY | O_NONBLOCK));
    for (Bytes piece(1 << 16);;) {
        const ssize_t size = read(source.get(), piece.data(), piece.size());
        if (size < 0) return errnoError(errno);
        if (size == 0) return {};
        TRY(writeAll(to.get(), ByteView(piece).first(size)));
    }
}

void IMDReplayController::replayAfterRow(std::int64_t row) {
    const Result<std::int64_t> last = replayBatch(row);
    if (last && *last != row)
        return hub_.program.mainQueue->async(lifetime_.guard([this, row = *last] { replayAfterRow(row); }));
    if (last)
        replay_log.info("The replay is complete");
    else
        warning_log.warning("The replay has failed: %{public}@", last.error());
    other_ = nullptr;
    copy_.cancel();
}

// Answers the last row that it has played.
Result<std::int64_t> IMDReplayController::replayBatch(std::int64_t afterRow) {
    for (IMItem& item : TRY(other_->messages.messagesAfterRow(afterRow, replayBatchSize))) {
        afterRow = std::exchange(item.rowID, 0);
        std::optional<IMDChat> chat = TRY(other_->messages.chatForMessageGUID(item.guid));
        if (!chat) continue;
        chat->rowID = 0;
        TRY(hub_.intake.simulate(std::move(item), *chat));
    }
    return afterRow;
}
