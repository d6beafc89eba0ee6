/*
 * Opens an SQLite file at the first call that needs it, runs SQL on it and groups that SQL into
 * transactions. Calls pass through open(), which for a device chooses between two files under a
 * lock and leaves the second once its mark is set. read() and write() share transact(); a call
 * made inside a transaction joins it. After a commit, the functions left by afterDeletion() run
 * and the log is truncated.
 */
#include "platform/chatter/store/StoreFile.h"

#include "platform/chatter/store/Schema.h"
#include "platform/settings/Facts.h"

Path StoreFile::pathOn(const Device& device) { return device.folder / "Store/Messages/messages.sqlite"; }

Path StoreFile::unprotectedPathOn(const Device& device) {
    return pathOn(device).replace_filename("unprotected.sqlite");
}

Result<Descriptor> StoreFile::lockChoiceOfFile(const Device& device) {
    TRY(makeFolders(pathOn(device).parent_path()));
    return lockFile(pathOn(device).replace_filename("choice.lock"));
}

// The file itself first: its mark may stand only in its log.
Result<void> StoreFile::removeUnprotected(const Device& device) {
    for (const char* suffix : {"", "-wal", "-shm", ".lock"}) {
        const Path file = unprotectedPathOn(device).native() + suffix;
        std::error_code problem;
        if (remove(file, problem); problem) return errnoError(problem.value(), file.native());
    }
    return {};
}

Result<void> StoreFile::openFile(const Path& file) {
    sql::Database opened = TRY(sql::Database::open(file, schema::steps(), {.vacuum = sql::Vacuum::incremental}));
    TRY(opened.run("PRAGMA foreign_keys = ON"));
    TRY(opened.run("PRAGMA secure_delete = ON"));
    database_ = std::move(opened);
    isUnprotected_ = file != path;
    return {};
}

Result<void> StoreFile::openFileOfDevice() {
    // Held until the function returns, so that the second file is not moved between the look at it
    // and its opening.
    const Descriptor choosing = TRY(lockChoiceOfFile(*device_));
    const Path unprotected = unprotectedPathOn(*device_);
    const bool wasUnlocked = Facts(*device_).wasUnlockedSinceBoot();
    if (std::error_code problem; wasUnlocked && !exists(unprotected, problem)) return openFile(path);

    const Result<void> opened = openFile(unprotected);
    const Result<bool> wasMoved = opened ? findsMark() : Result<bool>(opened.error());
    // Without a mark the second file stays in use, even after the unlock, until its rows have been
    // moved. With one it is closed: an unlocked device turns to the real file, a locked one
    // removes the second and starts it again.
    if (wasMoved && !*wasMoved) return {};
    close();
    // A damaged second file does not hide the history. But while one only cannot be opened just now, what is written to
    // the real one would overtake what waits in it.
    if (!wasUnlocked || !isDamage(wasMoved.error())) TRY(wasMoved);
    if (wasUnlocked) return openFile(path);
    TRY(removeUnprotected(*device_));  // the device has stopped between the mark and the removal
    return openFile(unprotected);
}

Result<bool> StoreFile::findsMark() {
    return isUnprotected_ ? database_->findsRow("SELECT 1 FROM store WHERE moved", {}) : Result<bool>(false);
}

void StoreFile::close() {
    statements_.clear();
    database_.reset();
    isUnprotected_ = hasTraces_ = false;
}

Result<void> StoreFile::open() {
    // Another program may have set the mark since the last call. While a transaction or a row
    // handler is under way the file stays open, since close() would destroy the statement that is
    // running.
    if (database_ && !inTransaction_ && runningStatements_ == 0 && TRY(findsMark())) close();
    if (database_) return {};
    return device_ ? openFileOfDevice() : openFile(path);
}

Result<bool> StoreFile::isUnprotected() {
    TRY(open());
    return isUnprotected_;
}

Result<void> StoreFile::transact(sql::Database::Access access, const Work& work) {
    TRY(open());
    bool wasMoved = false;  // while this one has waited for the lock
    inTransaction_ = true;
    const Result<void> result = database_->transaction(access, [&]() -> Result<void> {
        // open() has looked before the lock was held, so a write looks again under it. If the mark
        // has come meanwhile, the work does not run here: the transaction ends empty and
        // transact() begins again with the file that open() then chooses.
        wasMoved = access == sql::Database::Access::write && TRY(findsMark());
        return wasMoved ? Result<void>() : work();
    });
    inTransaction_ = false;
    if (wasMoved) {
        close();
        return transact(access, work);
    }

    // Emptied after a failure too, or the functions for a deletion that was rolled back would run
    // after some later commit.
    const auto tidyings = std::exchange(afterCommit_, {});
    if (!result || tidyings.empty()) return result;
    for (const auto& tidy : tidyings)
        if (tidy) tidy();
    hasTraces_ = true;
    eraseTraces();
    return {};
}

Result<void> StoreFile::read(const Work& work) {
    return inTransaction_ ? work() : transact(sql::Database::Access::read, work);
}

Result<void> StoreFile::write(const Work& work) {
    if (inTransaction_) return work();
    bool hasChanged = false;
    const Result<void> result = transact(sql::Database::Access::write, [&]() -> Result<void> {
        // total_changes() counts the rows this connection has changed so far. From 40 before the
        // work to 43 after it, the store has changed and its counter goes up by one in the same
        // transaction; at 40 again the modification stamp stays.
        const std::int64_t before = TRY(integer("SELECT total_changes()"));
        TRY(work());
        hasChanged = TRY(integer("SELECT total_changes()")) > before;
        return hasChanged ? run("UPDATE store SET changes = changes + 1") : Result<void>();
    });
    if (written && (hasChanged || !result)) written(result.error());
    return result;
}

Result<std::string> StoreFile::modificationStamp() {
    const auto stamps = TRY(texts("SELECT id || '-' || changes FROM store"));
    return stamps.empty() ? "" : stamps.front();
}

void StoreFile::afterDeletion(std::function<void()> tidy) { afterCommit_.push_back(std::move(tidy)); }

void StoreFile::eraseTraces() {
    if (hasTraces_ && !inTransaction_) hasTraces_ = !truncateLog();
}

bool StoreFile::truncateLog() { return open() && database_->truncateLog(); }

Result<void> StoreFile::run(const std::string& text, const Array& arguments, const sql::Statement::RowHandler& handle) {
    TRY(open());
    ++runningStatements_;
    const Subscription done([this] { --runningStatements_; });
    if (text.starts_with("PRAGMA")) return database_->run(text, arguments, handle);  // some act when they are prepared
    auto prepared = statements_.find(text);
    // The text is the key and stays until close(), so varying values belong in the arguments.
    // Elements of a std::map do not move, so a row handler may run other texts meanwhile.
    if (prepared == statements_.end()) prepared = statements_.emplace(text, TRY(database_->prepare(text))).first;
    return prepared->second.run(arguments, handle);
}

Result<void> StoreFile::eachRow(const std::string& text, const Array& arguments, const RowReader& read) {
    return run(text, arguments, [&](const sql::Statement& row) {
        read(row);
        return true;
    });
}

Result<std::int64_t> StoreFile::integer(const std::string& text, const Array& arguments) {
    std::int64_t found = 0;
    TRY(run(text, arguments, [&](const sql::Statement& row) {
        found = row.integer(0);
        return false;
    }));
    return found;
}

Result<std::vector<std::string>> StoreFile::texts(const std::string& text, const Array& arguments) {
    std::vector<std::string> found;
    TRY(eachRow(text, arguments, [&](const sql::Statement& row) { found.push_back(row.text(0)); }));
    return found;
}
