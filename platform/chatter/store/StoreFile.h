#pragma once

#include <map>

#include "platform/database/Database.h"

class Device;

// The SQLite file behind the stores of messages, chats and attachments. It is opened at the first use, and after a
// failure at the next. For one queue; other programs may have the same file open.
//
// A device's own store is a second file, the unprotected one, from its start until that file's rows have been moved
// after the first unlock (ProtectionMerge.h). Whoever then finds the mark in it turns to the real file.
class StoreFile {
public:
    using Work = std::function<Result<void>()>;
    using RowReader = std::function<void(const sql::Statement&)>;

    static Path pathOn(const Device& device);
    static Path unprotectedPathOn(const Device& device);
    explicit StoreFile(Path path) : path(std::move(path)) {}  // just that file
    explicit StoreFile(const Device& device) : path(pathOn(device)), device_(&device) {}

    Result<bool> isUnprotected();

    // The work sees one state of the file, and what it writes is kept only if it succeeds. Inside another transaction
    // it is part of that one.
    Result<void> read(const Work& work);
    Result<void> write(const Work& work);
    std::function<void(const Error& failure)> written;  // after each write that has changed something, or has failed

    Result<std::string> modificationStamp();  // differs after each change, and for another file

    // After a deletion: moves the log of recent writes into the file, so that no trace stays in it. This follows each
    // deletion by itself, but gives way to a program that is reading; so call it again before the end.
    void eraseTraces();
    bool truncateLog();  // the same at once, deletion or not. False: it has given way

    // Writes one state of the file into an empty one. To copy it by hand would drop this process's locks on it.
    Result<void> copyInto(const Path& empty) { return run("VACUUM INTO ?", {empty.native()}); }

    // For the stores.
    void afterDeletion(std::function<void()> tidy = {});  // inside a write; the function runs if that is kept
    Result<void> run(const std::string& text, const Array& arguments = {}, const sql::Statement::RowHandler& = {});
    Result<void> eachRow(const std::string& text, const Array& arguments, const RowReader& read);
    Result<std::int64_t> integer(const std::string& text, const Array& arguments = {});  // of the first row, or 0
    Result<std::vector<std::string>> texts(const std::string& text, const Array& arguments = {});

    // For the move. Nobody opens a device's store while the lock is held.
    static Result<Descriptor> lockChoiceOfFile(const Device& device);
    static Result<void> removeUnprotected(const Device& device);

    const Path path;  // of a device's own store: the real file

private:
    Result<void> open();
    Result<void> openFile(const Path& file);
    Result<void> openFileOfDevice();
    Result<bool> findsMark();
    void close();
    Result<void> transact(sql::Database::Access access, const Work& work);

    const Device* const device_ = nullptr;
    std::optional<sql::Database> database_;
    std::map<std::string, sql::Statement> statements_;  // after the database: they die first
    std::vector<std::function<void()>> afterCommit_;
    int runningStatements_ = 0;
    bool inTransaction_ = false, hasTraces_ = false, isUnprotected_ = false;
};
