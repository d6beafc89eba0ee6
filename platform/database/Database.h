#pragma once

#include <functional>

#include "platform/values/Files.h"

struct sqlite3;
struct sqlite3_stmt;

namespace sql {

inline constexpr std::string_view errorDomain = "SQLite";

// A prepared statement, which may be run again and again. It must not outlive its database.
class Statement {
public:
    // Gets each row, and answers whether to go on.
    using RowHandler = std::function<Result<bool>(const Statement& row)>;

    // The arguments are whole numbers, booleans, texts and bytes, one for each "?".
    Result<void> run(const Array& arguments = {}, const RowHandler& handle = {});

    std::int64_t integer(int column) const;
    std::string text(int column) const;
    Bytes bytes(int column) const;

private:
    friend class Database;
    explicit Statement(sqlite3_stmt* statement);
    int bind(int place, const Value& argument);

    std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> statement_;
};

class Database;

// One change in the history of a file's tables. A store only ever adds to the end of its list: each file keeps the
// number of the steps that it has made.
struct Step {
    const char* script;
    // For a later step that files without such a number may have made: a query that then finds a row.
    const char* mark = nullptr;
    Result<void> (*further)(Database& file) = nullptr;  // after the script: what SQL cannot do
};

enum class Durability { full, late };      // a committed write outlives a loss of power at once, or a little later
enum class Users { many, one };            // at a time. One needs no locks for each access, and can read on a full disk
enum class Vacuum { whole, incremental };  // how a new file can give its free pages back
// What readers are spared: waiting for a writer, or the room for a log, without which no file can be read on a full
// disk.
enum class Readers { neverWait, needNoRoom };

struct Options {
    Durability durability = Durability::full;
    Users users = Users::many;
    Vacuum vacuum = Vacuum::whole;
    Readers readers = Readers::neverWait;
};

// An SQLite file that several programs use at once. A committed write outlives them.
class Database {
public:
    enum class Access { read, write };

    // Makes the file, for its owner alone, if need be, and the steps that it lacks. One that has made more comes from a
    // newer version and is refused. Without steps any file is taken as it is.
    static Result<Database> open(const Path& file, std::span<const Step> steps, Options options = {});

    Result<Statement> prepare(const std::string& text);
    Result<void> run(const std::string& text, const Array& arguments = {}, const Statement::RowHandler& handle = {});
    // Whether there is a row; the first one is handed to `read`.
    Result<bool> findsRow(const std::string& text, const Array& arguments,
                          const std::function<void(const Statement&)>& read = {});

    // The body sees one state of the file, and what it writes is kept only if it succeeds.
    Result<void> transaction(Access access, const std::function<Result<void>()>& body);

    // Moves the log of recent writes into the file and empties it, if nobody has to be waited for.
    bool truncateLog();

private:
    explicit Database(sqlite3* connection);
    Result<void> execute(const std::string& script);
    Result<void> make(std::span<const Step> steps, std::size_t made);

    std::unique_ptr<sqlite3, int (*)(sqlite3*)> connection_;
};

}  // namespace sql
