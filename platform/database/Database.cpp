/*
 * Opens an SQLite file, brings its tables up to the given steps and runs statements on it. Opening
 * takes a lock file, then sets up the connection, then makes the lacking steps in one write
 * transaction, and the order of these matters. Queries go through prepare() to Statement::run(),
 * which binds the arguments, steps through the rows and hands them to a handler. SQLite keeps just
 * the latest failure of a connection, so lastError() has to read it before the next call there.
 */
#include "platform/database/Database.h"

#include <fcntl.h>
#include <sqlite3.h>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"

namespace sql {
namespace {

constexpr Duration busyLimit = 20s, busyPause = 2ms;

// On a queue it waits through the engine, so that in a test whoever has the lock can go on meanwhile.
int waitForLock(void*, int waits) {
    // SQLite passes how often it has called for this lock already. With 20 s and pauses of 2 ms it
    // gives up when that count is 10000, and the statement then fails as busy.
    if (waits * busyPause >= busyLimit) return 0;
    if (Program::currentOrNull())
        Semaphore().wait(busyPause);
    else
        sqlite3_sleep(busyPause / 1ms);
    return 1;
}

Error lastError(sqlite3* connection) {
    const char* file = connection ? sqlite3_db_filename(connection, "main") : nullptr;
    const int code = sqlite3_errcode(connection);
    std::string text = (file ? std::string(file) + ": " : "") + sqlite3_errmsg(connection);
    // Damage gets a POSIX code, so that callers can tell it from other failures without knowing
    // SQLite's codes.
    if (code == SQLITE_CORRUPT || code == SQLITE_NOTADB) return posixError(posix::illegalSequence, std::move(text));
    return {std::string(errorDomain), code, std::move(text)};
}

}  // namespace

Statement::Statement(sqlite3_stmt* statement) : statement_(statement, sqlite3_finalize) {}

int Statement::bind(int place, const Value& argument) {
    sqlite3_stmt* statement = statement_.get();
    // SQLITE_TRANSIENT makes SQLite copy the data, so the arguments need not live on while the
    // statement runs. Texts and blobs are bound apart because SQLite never holds a text equal to a
    // blob.
    if (const auto* text = argument.as<std::string>())
        return sqlite3_bind_text64(statement, place, text->data(), text->size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    if (const auto* bytes = argument.as<Bytes>())
        return sqlite3_bind_blob64(statement, place, bytes->data(), bytes->size(), SQLITE_TRANSIENT);
    return sqlite3_bind_int64(statement, place, argument.to<std::int64_t>().value());
}

Result<void> Statement::run(const Array& arguments, const RowHandler& handle) {
    sqlite3* connection = sqlite3_db_handle(statement_.get());
    // Runs on every way out, also when the handler stops early: a statement that is not reset
    // keeps its read lock and takes no new arguments. An error is built before this, while the
    // connection still has it.
    const Subscription resetAtEnd([this] { sqlite3_reset(statement_.get()); });
    int place = 0;
    for (const Value& argument : arguments)
        if (bind(++place, argument) != SQLITE_OK) return lastError(connection);

    for (;;) {
        const int status = sqlite3_step(statement_.get());
        if (status == SQLITE_DONE) return {};
        if (status != SQLITE_ROW) return lastError(connection);
        if (handle && !TRY(handle(*this))) return {};
    }
}

std::int64_t Statement::integer(int column) const { return sqlite3_column_int64(statement_.get(), column); }

std::string Statement::text(int column) const { return std::string(asText(bytes(column))); }

Bytes Statement::bytes(int column) const {
    // The blob has to be asked for before its size, since asking may convert the value and change
    // its length. NULL gives a null pointer and size 0, hence empty bytes.
    const auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(statement_.get(), column));
    return Bytes(data, data + sqlite3_column_bytes(statement_.get(), column));
}

Database::Database(sqlite3* connection) : connection_(connection, sqlite3_close) {}

Result<Database> Database::open(const Path& file, std::span<const Step> steps, Options options) {
    TRY(makeFolders(file.parent_path()));
    // Going over to the write-ahead log does not wait for other programs, but fails.
    const Descriptor oneAtATime = TRY(lockFile(file.native() + ".lock"));
    // Closing a descriptor of a file that is in use would drop this process's locks on it.
    if (std::error_code problem; !std::filesystem::exists(file, problem)) TRY(openFile(file, O_WRONLY | O_CREAT));

    sqlite3* connection = nullptr;
    const int status = sqlite3_open_v2(file.c_str(), &connection, SQLITE_OPEN_READWRITE, nullptr);
    // Owned before the status is looked at, since SQLite mostly hands out a connection even when
    // opening fails, and that must be closed too.
    Database database(connection);
    if (status != SQLITE_OK) return lastError(connection);
    sqlite3_busy_handler(connection, waitForLock, nullptr);

    // Set before the first access, it also keeps the index of the log in memory.
    if (options.users == Users::one) TRY(database.execute("PRAGMA locking_mode = EXCLUSIVE"));
    std::size_t made = 0;
    TRY(database.findsRow("PRAGMA user_version", {}, [&](const Statement& row) { made = row.integer(0); }));
    if (made > steps.size() && !steps.empty()) {
        // Closing the last connection would otherwise move the log into the file, and so change a
        // file that is being refused.
        sqlite3_db_config(connection, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
        return posixError(posix::illegalSequence, file.native() + " comes from a newer version of this software");
    }
    // SQLite takes this setting freely only while the file has no tables, so it comes before the
    // steps and just for an empty file.
    if (std::error_code problem; options.vacuum == Vacuum::incremental && std::filesystem::is_empty(file, problem))
        TRY(database.execute("PRAGMA auto_vacuum = INCREMENTAL"));
    if (options.readers == Readers::neverWait)
        TRY(database.execute("PRAGMA journal_mode = WAL"));
    else
        (void)database.execute("PRAGMA journal_mode = DELETE");  // an earlier version's log goes once nobody uses it
    TRY(database.execute("PRAGMA synchronous = EXTRA"));
    // The lock file is still held, so no other open() can have made steps since the number was
    // read. They are synced in full even for a store with late durability, which is relaxed only
    // afterwards.
    if (made < steps.size()) TRY(database.transaction(Access::write, [&] { return database.make(steps, made); }));
    if (options.durability == Durability::late) TRY(database.execute("PRAGMA synchronous = NORMAL"));
    return database;
}

Result<void> Database::make(std::span<const Step> steps, std::size_t made) {
    // Number 0 with tables present means a file from before the numbering. Its first step counts
    // as made, and a later one does if its mark finds a row; a step without a mark is run.
    const bool isUnnumbered = made == 0 && TRY(findsRow("SELECT 1 FROM sqlite_master", {}));
    for (; made < steps.size(); ++made) {
        const auto& [script, mark, further] = steps[made];
        if (isUnnumbered && (made == 0 || (mark && TRY(findsRow(mark, {}))))) continue;
        TRY(execute(script));
        if (further) TRY(further(*this));
    }
    return execute("PRAGMA user_version = " + std::to_string(made));
}

bool Database::truncateLog() {
    sqlite3* connection = connection_.get();
    // Without the handler a checkpoint that meets another user gives up at once. It must be set
    // again afterwards, or later writes would fail instead of waiting.
    sqlite3_busy_handler(connection, nullptr, nullptr);
    const int status = sqlite3_wal_checkpoint_v2(connection, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
    sqlite3_busy_handler(connection, waitForLock, nullptr);
    return status == SQLITE_OK;
}

Result<void> Database::execute(const std::string& script) {
    if (sqlite3_exec(connection_.get(), script.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        return lastError(connection_.get());
    return {};
}

Result<Statement> Database::prepare(const std::string& text) {
    sqlite3_stmt* statement = nullptr;
    // Just the first statement of the text is compiled; scripts of several go through execute().
    if (sqlite3_prepare_v2(connection_.get(), text.c_str(), -1, &statement, nullptr) != SQLITE_OK)
        return lastError(connection_.get());
    return Statement(statement);
}

Result<void> Database::run(const std::string& text, const Array& arguments, const Statement::RowHandler& handle) {
    return TRY(prepare(text)).run(arguments, handle);
}

Result<bool> Database::findsRow(const std::string& text, const Array& arguments,
                                const std::function<void(const Statement&)>& read) {
    bool found = false;
    TRY(run(text, arguments, [&](const Statement& row) {
        found = true;
        if (read) read(row);
        return false;
    }));
    return found;
}

Result<void> Database::transaction(Access access, const std::function<Result<void>()>& body) {
    // Taking the write lock at the start lets the busy handler wait for it. A transaction that
    // begins by reading and then writes can fail at once if somebody else wrote in between.
    TRY(execute(access == Access::write ? "BEGIN IMMEDIATE" : "BEGIN"));
    Result<void> result = body();
    if (result) result = execute("COMMIT");
    // A COMMIT that fails as busy leaves the transaction open, so it is rolled back as well. The
    // rollback's own result does not count, as SQLite may have rolled back already.
    if (!result) (void)execute("ROLLBACK");
    return result;
}

}  // namespace sql
