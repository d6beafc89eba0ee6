/*
 * Keeps the address book in one SQLite file, with a numbered history of changes from which
 * registered clients catch up. Access to the database goes through State, which opens it at first
 * use and holds a mutex during each transaction. Changes to contacts also pass changeContacts(),
 * which prunes the history in the same transaction and then posts the notification that observe()
 * listens for. A client registers, takes changeHistory(), walks it with enumerateContactChanges()
 * and confirms it with clearChangeHistory(); until then it gets the same changes again.
 */
#include "platform/contacts/ContactStore.h"

#include <mutex>

#include "platform/contacts/ContactRows.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"

namespace {

using Access = sql::Database::Access;
using Work = std::function<Result<void>(sql::Database&)>;

constexpr const char* contactsChangedName = "com.velmar.contacts.changed";

// `book` has one row. The changes up to `forgotten` are no longer kept; a client has cleared those up to its `seq`.
constexpr sql::Step contactSteps[] = {{R"(
    CREATE TABLE book (id TEXT NOT NULL, me TEXT, latest INTEGER NOT NULL, forgotten INTEGER NOT NULL);
    CREATE TABLE contact (id TEXT PRIMARY KEY, blocked INTEGER, type INTEGER, prefix TEXT, given TEXT, middle TEXT,
                          family TEXT, previous_family TEXT, suffix TEXT, nickname TEXT, organization TEXT,
                          thumbnail BLOB, image BLOB);
    CREATE INDEX blocked_contact ON contact (id) WHERE blocked;
    CREATE TABLE handle (contact TEXT, kind TEXT, position INTEGER, value TEXT,
                         PRIMARY KEY (contact, kind, position)) WITHOUT ROWID;
    CREATE TABLE change (seq INTEGER PRIMARY KEY, type INTEGER, contact TEXT);
    CREATE TABLE client (name TEXT PRIMARY KEY, book TEXT, seq INTEGER);
    INSERT INTO book VALUES (hex(randomblob(16)), NULL, 0, 0);
)"}};

Error noSuchContact(std::string_view identifier) {
    return posixError(posix::noSuchFile, "there is no contact " + std::string(identifier));
}

Error notRegistered(std::string_view client) {
    return posixError(posix::invalidArgument, std::string(client) + " is not registered for the change history");
}

Result<void> recordChange(sql::Database& database, ContactChange::Type type, std::string_view identifier) {
    // latest goes up first, because the new row takes it as its seq: from 7 it becomes 8, and the
    // change is number 8.
    TRY(database.run("UPDATE book SET latest = latest + 1"));
    return database.run("INSERT INTO change SELECT latest, ?, ? FROM book", {static_cast<int>(type), identifier});
}

// Drops the changes that every client has cleared, and those beyond the length of the history.
Result<void> forgetOldChanges(sql::Database& database) {
    // With latest at 10 and clients at 4 and 7, the changes up to 4 go, or up to 6 if only four
    // may be kept. Without a client of this book min() is NULL, which would make max() NULL too,
    // so latest stands in and everything goes. forgotten is itself an argument so that it cannot
    // move back.
    TRY(database.run(R"(UPDATE book SET forgotten = max(forgotten, latest - ?,
                            ifnull((SELECT min(seq) FROM client WHERE client.book = book.id), latest)))",
                     {ContactStore::historyLengthMax}));
    return database.run("DELETE FROM change WHERE seq <= (SELECT forgotten FROM book)");
}

}  // namespace

struct ContactStore::State {
    const Path file;
    std::mutex mutex;
    std::optional<sql::Database> database;

    // The mutex is held while work runs, visitors included, and is not recursive: a visitor must
    // not call the same store. If opening fails, database stays empty and the next call tries
    // again.
    Result<void> transaction(Access access, const Work& work) {
        const std::lock_guard lock(mutex);
        if (!database) database = TRY(sql::Database::open(file, contactSteps, {.readers = sql::Readers::needNoRoom}));
        return database->transaction(access, [&] { return work(*database); });
    }

    Result<void> changeContacts(const Work& work) {
        TRY(transaction(Access::write, [&](sql::Database& database) -> Result<void> {
            TRY(work(database));
            return forgetOldChanges(database);
        }));
        const Program* program = Program::currentOrNull();
        // Posted after the transaction, so that whoever reads on hearing it finds the change. A
        // program without a LauncherLine posts nothing.
        if (program && program->find<kondu::LauncherLine>()) NotifyName(contactsChangedName).post();
        return {};
    }

    // The condition gets no arguments, so it must have no ? in it.
    Result<void> read(ContactKeys keys, const char* condition, const Visitor<Contact>& visit) {
        // One that was never made is empty, also where there is no room to make it.
        if (std::error_code problem; file_size(file, problem) == 0 || problem == std::errc::no_such_file_or_directory)
            return {};
        return transaction(Access::read, [&](sql::Database& database) -> Result<void> {
            return TRY(ContactReader::prepare(database, keys, condition)).read({}, visit);
        });
    }

    Result<std::optional<Contact>> readFirst(ContactKeys keys, const char* condition, const Array& arguments) {
        std::optional<Contact> first;
        TRY(transaction(Access::read, [&](sql::Database& database) -> Result<void> {
            auto reader = TRY(ContactReader::prepare(database, keys, condition));
            first = TRY(reader.readFirst(arguments));
            return {};
        }));
        return first;
    }
};

// Opens nothing yet; the first transaction does.
ContactStore::ContactStore(const Device& device)
    : state_(new State{device.libraryFolder() / "Contacts" / "Contacts.sqlite"}) {}

ContactStore::~ContactStore() = default;

Result<void> ContactStore::enumerateContacts(ContactKeys keys, const Visitor<Contact>& visit) {
    return state_->read(keys, "TRUE", visit);
}

Result<std::optional<Contact>> ContactStore::contact(std::string_view identifier, ContactKeys keys) {
    return state_->readFirst(keys, "id = ?", {identifier});
}

Result<std::optional<Contact>> ContactStore::meCard() {
    // Without a me card the subquery gives NULL, which equals no id, so the result is empty.
    return state_->readFirst(allContactKeys, "id = (SELECT me FROM book)", {});
}

Result<std::vector<Contact>> ContactStore::blockedContacts(ContactKeys keys) {
    std::vector<Contact> blocked;
    // The same term as in the index blocked_contact, so SQLite can use that index here.
    TRY(state_->read(keys, "blocked", [&](const Contact& contact) {
        blocked.push_back(contact);
        return true;
    }));
    return blocked;
}

// Replaces whole cards: what the given contact leaves empty, perhaps because it was not fetched,
// is lost from the stored one, and blocked is set anew for each. An empty identifier makes the
// whole call fail, not just that contact.
Result<void> ContactStore::save(std::span<const Contact> contacts, Blocked blocked) {
    return state_->changeContacts([&](sql::Database& database) -> Result<void> {
        for (const Contact& contact : contacts) {
            if (contact.identifier.empty()) return posixError(posix::invalidArgument, "a contact needs an identifier");
            const bool existed = TRY(deleteContact(database, contact.identifier));
            TRY(insertContact(database, contact, blocked));
            TRY(recordChange(database, existed ? ContactChange::Type::updated : ContactChange::Type::added,
                             contact.identifier));
        }
        return {};
    });
}

Result<void> ContactStore::remove(std::string_view identifier) {
    return state_->changeContacts([&](sql::Database& database) -> Result<void> {
        if (!TRY(deleteContact(database, identifier))) return noSuchContact(identifier);
        // Otherwise a later contact with the same identifier would become the me card unasked.
        TRY(database.run("UPDATE book SET me = NULL WHERE me = ?", {identifier}));
        return recordChange(database, ContactChange::Type::deleted, identifier);
    });
}

Result<void> ContactStore::setMeCard(std::string_view identifier) {
    return state_->changeContacts([&](sql::Database& database) -> Result<void> {
        if (!TRY(database.findsRow("SELECT 1 FROM contact WHERE id = ?", {identifier})))
            return noSuchContact(identifier);
        // Clients that leave the me card out learn from the history that the former one is an ordinary contact again.
        std::string former;
        // If me is NULL the comparison is NULL, and if it is this contact already it is false;
        // either way nothing is recorded.
        if (TRY(database.findsRow("SELECT me FROM book WHERE me <> ?", {identifier},
                                  [&](const sql::Statement& row) { former = row.text(0); })))
            TRY(recordChange(database, ContactChange::Type::updated, former));
        return database.run("UPDATE book SET me = ?", {identifier});
    });
}

Subscription ContactStore::observe(std::shared_ptr<Queue> queue, Task changed) {
    return NotifyName(contactsChangedName).observe(std::move(queue), std::move(changed));
}

Result<void> ContactStore::registerChangeHistoryClientIdentifier(std::string_view client) {
    return state_->transaction(Access::write, [&](sql::Database& database) {
        // A new client starts at latest, with nothing to catch up on, and has to enumerate the
        // contacts for what came before. OR IGNORE keeps the place of a client that registers
        // again.
        return database.run("INSERT OR IGNORE INTO client SELECT ?, id, latest FROM book", {client});
    });
}

Result<ChangeHistory> ContactStore::changeHistory(std::string_view client) {
    ChangeHistory history;
    // One transaction for both queries, so that the anchor and the changes belong to the same
    // state.
    TRY(state_->transaction(Access::read, [&](sql::Database& database) -> Result<void> {
        std::int64_t cleared = 0;
        const auto readAnchors = [&](const sql::Statement& row) {
            history.latestChangeAnchor = {row.text(0), row.integer(1)};
            cleared = row.integer(2);
            history.changesTruncated = row.integer(3);
        };
        // Truncated means that changes are missing: the client's place is from a book with another
        // id, or it stands, say, at 4 while forgotten is 6, so that 5 and 6 are gone.
        if (!TRY(database.findsRow(R"(SELECT id, latest, seq, client.book <> id OR seq < forgotten
                                      FROM book, client WHERE name = ?)",
                                   {client}, readAnchors)))
            return notRegistered(client);

        return database.run("SELECT type, contact FROM change WHERE seq > ? ORDER BY seq", {cleared},
                            [&](const sql::Statement& row) {
                                history.changes.push_back({ContactChange::Type(row.integer(0)), row.text(1)});
                                return true;
                            });
    }));
    return history;
}

Result<void> ContactStore::enumerateContactChanges(const ChangeHistory& history, ContactKeys keys,
                                                   const Visitor<ContactChange>& visit) {
    return state_->transaction(Access::read, [&](sql::Database& database) -> Result<void> {
        auto reader = TRY(ContactReader::prepare(database, keys, "id = ?"));
        // Contacts are read as they are now, not as they were at the change, so for one deleted
        // since, readFirst() finds nothing even if the entry says added.
        for (ContactChange change : history.changes) {
            if (change.type != ContactChange::Type::deleted)
                change.contact = TRY(reader.readFirst({change.identifier}));
            if (!visit(change)) break;
        }
        return {};
    });
}

Result<void> ContactStore::clearChangeHistory(std::string_view client, const ChangeAnchor& upTo) {
    return state_->transaction(Access::write, [&](sql::Database& database) -> Result<void> {
        if (!TRY(database.findsRow("SELECT 1 FROM client WHERE name = ?", {client}))) return notRegistered(client);
        // In the same book the place only moves forward: a client at 7 that clears up to 5 stays
        // at 7. For another book the old number means nothing, and the anchor's replaces it.
        // Changes later than the anchor stay for the next time.
        TRY(database.run("UPDATE client SET seq = iif(book = ?1, max(seq, ?2), ?2), book = ?1 WHERE name = ?3",
                         {upTo.database, upTo.sequence, client}));
        return forgetOldChanges(database);
    });
}
