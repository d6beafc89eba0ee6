#include "platform/ether/Spool.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/queues/TimeAsleep.h"
#include "platform/values/Binary.h"

namespace ether {

namespace {

constexpr Log spoolLog{"spool"};
constexpr Duration pauseAfterFailure = 10s, writingDelay = 20ms;
constexpr std::size_t keptPayloadSizeMax = 4096, unwrittenMax = 64;
constexpr double dateRounding = 1e-6;  // an instant is finer, and must not come before its date

// The payloads have a table of their own, so that a change of an envelope does not write them anew.
constexpr sql::Step spoolSteps[] = {{R"(
    CREATE TABLE letters (serial INTEGER PRIMARY KEY, envelope BLOB NOT NULL);
    CREATE TABLE payloads (serial INTEGER PRIMARY KEY, sealed BLOB NOT NULL);
    CREATE TABLE remembered (serial INTEGER PRIMARY KEY, name TEXT NOT NULL UNIQUE);
)"}};

std::string placeOf(const Letter& letter) { return letter.topic + "\n" + letter.from + "\n" + letter.key; }

Bytes storedForm(const Letter& letter) { return binary::encode(recordFields::encode(letter)); }

bool isAnyForPerson(const Spool::Changes& changes) {
    const auto isForPerson = [](const Letter& letter) { return !letter.toAddress.empty(); };
    return std::ranges::any_of(changes.replaced, isForPerson) || std::ranges::any_of(changes.copied, isForPerson) ||
           std::ranges::any_of(changes.added, [&](const auto& added) { return isForPerson(added.first); });
}

auto laneOf(const Letter& letter) {
    return std::tuple(letter.stage, letter.kind, letter.from, letter.to, letter.topic);
}

}  // namespace

Result<std::unique_ptr<Spool>> Spool::open(const Storage& storage, std::string_view name, sql::Durability durability) {
    sql::Database database = TRY(storage.open(name, spoolSteps, durability));
    std::unique_ptr<Spool> spool(new Spool(storage, std::move(database), durability));
    TRY(storage.seal({}, name));  // reads the key, without which no letter could be
    TRY(spool->load());
    return spool;
}

Spool::Spool(const Storage& storage, sql::Database database, sql::Durability durability)
    : storage_(storage),
      engine_(Program::current().engine),
      database_(std::move(database)),
      durability_(durability),
      recovery_(Program::current().mainQueue, [this] { recover(); }) {}

Instant Spool::time() const { return engine_.now() + timeAsleep(); }

void Spool::failed(const Error& error) {
    spoolLog.error("The disk has failed, and is tried again: %{public}@", error);
    if (!recovery_.armed()) recovery_.arm(pauseAfterFailure);
}

void Spool::recover() {
    if (commit({.remembered = "room"}) && recovered) recovered();
}

Result<void> Spool::load() {
    return database_.run("SELECT serial, envelope FROM letters ORDER BY serial", {}, [&](const sql::Statement& row) {
        const auto fields = binary::decode(row.bytes(1)).value_or(Value()).to<Dictionary>();
        lastSerial_ = row.integer(0);
        if (!fields) return true;
        auto letter = recordFields::decode<Letter>(*fields);
        letter.serial = lastSerial_;
        letter.waited = true;
        index(std::move(letter));
        return true;
    });
}

Result<void> Spool::run(const char* statement, const Array& arguments, const sql::Statement::RowHandler& handle) {
    auto found = prepared_.find(statement);
    if (found == prepared_.end()) found = prepared_.emplace(statement, TRY(database_.prepare(statement))).first;
    return found->second.run(arguments, handle);
}

Result<void> Spool::write(const Changes& changes) {
    if (durability_ == sql::Durability::late)
        TRY(database_.run(isAnyForPerson(changes) ? "PRAGMA synchronous = FULL" : "PRAGMA synchronous = NORMAL"));
    TRY(run("BEGIN IMMEDIATE", {}));
    for (const auto& [serial, payload] : unwritten_)
        if (!changes.removed.contains(serial)) TRY(insert(letters_.at(serial), payload));
    std::int64_t serial = lastSerial_;
    for (const Letter& letter : changes.copied) {
        TRY(run("INSERT INTO letters VALUES (?, ?)", {++serial, storedForm(letter)}));
        TRY(run("INSERT INTO payloads SELECT ?, sealed FROM payloads WHERE serial = ?", {serial, letter.serial}));
    }
    for (const std::int64_t serial : changes.removed) {
        if (unwritten_.contains(serial)) continue;
        TRY(run("DELETE FROM letters WHERE serial = ?", {serial}));
        if (letters_.at(serial).size > 0) TRY(run("DELETE FROM payloads WHERE serial = ?", {serial}));
    }
    for (const Letter& letter : changes.replaced)
        TRY(run("UPDATE letters SET envelope = ? WHERE serial = ?", {storedForm(letter), letter.serial}));
    for (const auto& [letter, payload] : changes.added) TRY(insert(letter, payload));
    if (!changes.remembered.empty()) {
        TRY(run("REPLACE INTO remembered (name) VALUES (?)", {changes.remembered}));
        TRY(run("DELETE FROM remembered WHERE serial <= last_insert_rowid() - ?", {rememberedMax}));
    }
    return run("COMMIT", {});
}

Result<void> Spool::insert(const Letter& letter, ByteView payload) {
    TRY(run("INSERT INTO letters VALUES (?, ?)", {letter.serial, storedForm(letter)}));
    if (payload.empty()) return {};
    return run("INSERT INTO payloads VALUES (?, ?)", {letter.serial, TRY(storage_.seal(payload, placeOf(letter)))});
}

bool Spool::commit(Changes changes, Writing writing) {
    if (changes.added.empty() && changes.replaced.empty() && changes.copied.empty() && changes.removed.empty() &&
        changes.remembered.empty() && unwritten_.empty())
        return true;
    for (auto& [letter, payload] : changes.added) {
        letter.serial = ++lastSerial_;
        letter.size = payload.size();
        if (payload.size() > keptPayloadSizeMax || unwritten_.size() >= unwrittenMax) writing = Writing::now;
    }
    if (writing == Writing::soon && !isRecovering()) {
        for (auto& [letter, payload] : changes.added) {
            unwritten_[letter.serial] = Bytes(payload.begin(), payload.end());
            index(std::move(letter));
        }
        return true;
    }

    if (const Result<void> written = write(changes); !written) {
        (void)run("ROLLBACK", {});
        failed(written.error());
        return false;
    }
    unwritten_.clear();

    for (const std::int64_t serial : changes.removed) unindex(letters_.extract(serial).mapped());
    for (Letter& letter : changes.replaced) {
        unindex(letters_.at(letter.serial));
        index(std::move(letter));
    }
    for (Letter& letter : changes.copied) {
        letter.serial = ++lastSerial_;
        index(std::move(letter));
    }
    for (auto& [letter, payload] : changes.added) {
        if (!payload.empty() && payload.size() <= keptPayloadSizeMax)
            latest_ = {letter.serial, Bytes(payload.begin(), payload.end())};
        index(std::move(letter));
    }
    return true;
}

bool Spool::remove(const Letter& letter) { return commit({.removed = {letter.serial}}); }

void Spool::removeWhere(const std::function<bool(const Letter&)>& matches) {
    Changes changes;
    for (const Letter* letter : where(matches)) changes.remove(*letter);
    commit(std::move(changes));
}

void Spool::index(Letter letter) {
    byName_[{letter.from, letter.key, letter.to}] = letter.serial;
    if (letter.deadline) {
        // If the clock has been set back since it came, its time-out begins anew.
        const Date from = std::max(engine_.wallTime(), letter.received);
        if (letter.due == Instant())
            letter.due = later(time(), fromSeconds(letter.deadline->secondsSince(from) + dateRounding));
        byDue_.emplace(letter.due, letter.serial);
    }
    Load& load = loads_[laneOf(letter)];
    ++load.letters;
    load.bytes += letter.size;
    const std::int64_t serial = letter.serial;
    letters_[serial] = std::move(letter);
}

void Spool::unindex(const Letter& letter) {
    byName_.erase({letter.from, letter.key, letter.to});
    byDue_.erase({letter.due, letter.serial});
    const auto load = loads_.find(laneOf(letter));
    load->second.bytes -= letter.size;
    if (--load->second.letters == 0) loads_.erase(load);
}

const Letter* Spool::find(const DeviceID& from, const std::string& key, const DeviceID& to) const {
    const auto found = byName_.find({from, key, to});
    return found == byName_.end() ? nullptr : &letters_.at(found->second);
}

std::vector<const Letter*> Spool::withKey(const DeviceID& from, const std::string& key) const {
    std::vector<const Letter*> found;
    for (auto entry = byName_.lower_bound({from, key, {}}); entry != byName_.end(); ++entry) {
        if (std::get<0>(entry->first) != from || std::get<1>(entry->first) != key) break;
        found.push_back(&letters_.at(entry->second));
    }
    return found;
}

std::vector<const Letter*> Spool::where(const std::function<bool(const Letter&)>& matches) const {
    std::vector<const Letter*> found;
    for (const auto& [serial, letter] : letters_)
        if (matches(letter)) found.push_back(&letter);
    return found;
}

std::vector<const Letter*> Spool::expired() const {
    std::vector<const Letter*> expired;
    for (auto entry = byDue_.begin(); entry != byDue_.end() && entry->first <= time(); ++entry)
        expired.push_back(&letters_.at(entry->second));
    return expired;
}

double Spool::secondsLeft(const Letter& letter) const { return toSeconds(letter.due - time()) - dateRounding; }

void Spool::armForExpiry(Timer& timer) const {
    if (byDue_.empty() || isRecovering()) return timer.cancel();
    Duration left = byDue_.begin()->first - time();
    if (!unwritten_.empty()) left = std::min(left, writingDelay);
    timer.arm(left);
}

Spool::Load Spool::loadLike(const Letter& letter) const {
    const auto found = loads_.find(laneOf(letter));
    return found == loads_.end() ? Load() : found->second;
}

std::size_t Spool::count(Letter::Stage stage) const {
    std::size_t letters = 0;
    for (const auto& [lane, load] : loads_)
        if (std::get<Letter::Stage>(lane) == stage) letters += load.letters;
    return letters;
}

std::size_t Spool::countFrom(const DeviceID& sender) const {
    std::size_t letters = 0;
    for (const auto& [lane, load] : loads_)
        if (std::get<2>(lane) == sender) letters += load.letters;
    return letters;
}

std::optional<Bytes> Spool::payloadOf(const Letter& letter) {
    if (letter.size == 0) return Bytes();
    if (const auto unwritten = unwritten_.find(letter.serial); unwritten != unwritten_.end()) return unwritten->second;
    if (letter.serial == latest_.first) return std::exchange(latest_, {}).second;
    Bytes sealed;
    const Result<void> read =
        run("SELECT sealed FROM payloads WHERE serial = ?", {letter.serial}, [&](const auto& row) {
            sealed = row.bytes(0);
            return false;
        });
    Result<Bytes> payload = read ? storage_.unseal(sealed, placeOf(letter)) : read.error();
    if (payload) return *std::move(payload);
    spoolLog.error("A stored message on %{public}s cannot be read: %{public}@", letter.topic, payload.error());
    return std::nullopt;
}

bool Spool::remembers(const std::string& name) {
    bool found = false;
    (void)run("SELECT 1 FROM remembered WHERE name = ?", {name}, [&](const auto&) { return !(found = true); });
    return found;
}

}  // namespace ether
