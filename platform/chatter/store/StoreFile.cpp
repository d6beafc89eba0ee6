#include "platform/chatter/store/StoreFile.h"

#include "platform/chatter/store/Schema.h"
#include "platform/queues/Device.h"

Path StoreFile::pathOn(const Device& device) { return device.folder / "Store/Messages/messages.sqlite"; }

Result<void> StoreFile::open() {
    if (database_) return {};
    sql::Database opened = TRY(sql::Database::open(path, schema::text().c_str()));
    TRY(opened.run("PRAGMA foreign_keys = ON"));
    TRY(opened.run("PRAGMA secure_delete = ON"));
    database_ = std::move(opened);
    return {};
}

Result<void> StoreFile::transact(sql::Database::Access access, const Work& work) {
    TRY(open());
    inTransaction_ = true;
    const Result<void> result = database_->transaction(access, work);
    inTransaction_ = false;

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
    return transact(sql::Database::Access::write, [&]() -> Result<void> {
        const std::int64_t before = TRY(integer("SELECT total_changes()"));
        TRY(work());
        return run("UPDATE store SET changes = changes + 1 WHERE total_changes() > ?", {before});
    });
}

Result<std::string> StoreFile::modificationStamp() {
    const auto stamps = TRY(texts("SELECT id || '-' || changes FROM store"));
    return stamps.empty() ? "" : stamps.front();
}

void StoreFile::afterDeletion(std::function<void()> tidy) { afterCommit_.push_back(std::move(tidy)); }

void StoreFile::eraseTraces() {
    if (!hasTraces_ || inTransaction_) return;
    const std::int64_t patience = integer("PRAGMA busy_timeout").valueOr(0);
    (void)database_->run("PRAGMA busy_timeout = 0");
    hasTraces_ = integer("PRAGMA wal_checkpoint(TRUNCATE)").valueOr(1) != 0;
    (void)database_->run("PRAGMA busy_timeout = " + std::to_string(patience));
}

Result<void> StoreFile::run(const std::string& text, const Array& arguments, const sql::Statement::RowHandler& handle) {
    TRY(open());
    if (text.starts_with("PRAGMA")) return database_->run(text, arguments, handle);  // some act when they are prepared
    auto prepared = statements_.find(text);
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
