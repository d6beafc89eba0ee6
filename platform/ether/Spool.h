#pragma once

#include <map>
#include <set>

#include "platform/ether/Envelope.h"
#include "platform/ether/Storage.h"
#include "platform/queues/Timer.h"

namespace ether {

// An envelope where it lies.
struct Letter : Envelope {
    enum class Stage : std::uint8_t {
        waiting,          // for the next station
        accepted,         // in etherd: the receiver has it, and may not have heard the release yet
        reported,         // in etherd: only its outcome is left, until the sender has settled
        awaitingReceipt,  // at the sender
        held,             // at the receiver, until etherd has judged whether it was in time
        arrived,          // for a program
    };

    Stage stage = Stage::waiting;
    std::optional<Date> deadline;  // by the clock of where it lies, as `received` is; counts only after a restart
    std::string account;           // in courierd: it goes when the device leaves this account
    bool owesReport = false;
    bool uploaded = false;  // in etherd: the sender has been online since it came
    bool injected = false;
    bool isUnclaimed = false;  // in etherd: for a person none of whose devices has had it

    std::int64_t serial = 0;  // the spool's; higher for a later one
    std::size_t size = 0;     // of the payload
    Instant due{};            // the deadline by the time that only grows; the spool works it out

    static void fields(auto& letter, auto field) {
        Envelope::fields(letter, field);
        field("stage", letter.stage);
        field("deadline", letter.deadline);
        field("account", letter.account);
        field("owes-report", letter.owesReport);
        field("uploaded", letter.uploaded);
        field("injected", letter.injected);
        field("unclaimed", letter.isUnclaimed);
        field("size", letter.size);
    }
};

// Letters in the order in which they came, in an SQLite file: the one queue of outbox, neighbourhood and inbox. The
// envelopes are in memory too; the payloads lie sealed in the file. Whatever its durability, what is for a person
// outlives a loss of power at once: he may be away for long. Lives on its program's main queue.
class Spool {
public:
    // What happens together or not at all.
    struct Changes {
        void add(Letter letter, ByteView payload = {}) { added.emplace_back(std::move(letter), payload); }
        void replace(Letter letter) { replaced.push_back(std::move(letter)); }  // keeps its serial and payload
        void copy(Letter letter) { copied.push_back(std::move(letter)); }       // one more, with that one's payload
        void remove(const Letter& letter) { removed.insert(letter.serial); }

        std::vector<std::pair<Letter, ByteView>> added;
        std::vector<Letter> replaced, copied;
        std::set<std::int64_t> removed;
        std::string remembered;  // see remembers()
    };

    struct Load {
        std::size_t letters = 0, bytes = 0;
    };

    static constexpr std::int64_t rememberedMax = 100'000;

    // After a failure the spool tries again by itself until the disk takes a write, and then calls this: the owner
    // states anew what holds.
    Task recovered;
    bool isRecovering() const { return recovery_.armed(); }

    // All letters that it finds have `waited`.
    static Result<std::unique_ptr<Spool>> open(const Storage& storage, std::string_view name,
                                               sql::Durability durability);

    // Logs a failure, after which nothing has changed. References to the letters that stay remain good. Small letters
    // that are added `soon` are only in memory until the next commit, for which armForExpiry() sees to a time: whoever
    // sent them must keep them until then.
    enum class Writing { now, soon };
    bool commit(Changes changes, Writing writing = Writing::now);
    bool remove(const Letter& letter);
    void removeWhere(const std::function<bool(const Letter&)>& matches);
    void markWaited(const Letter& letter) { letters_.at(letter.serial).waited = true; }

    const std::map<std::int64_t, Letter>& letters() const { return letters_; }
    const Letter* find(const DeviceID& from, const std::string& key, const DeviceID& to) const;
    std::vector<const Letter*> withKey(const DeviceID& from, const std::string& key) const;
    std::vector<const Letter*> where(const std::function<bool(const Letter&)>& matches) const;
    std::vector<const Letter*> expired() const;
    bool isLate(const Letter& letter) const { return letter.deadline && letter.due <= time(); }
    double secondsLeft(const Letter& letter) const;  // until its deadline
    // For the first deadline; without one, or while recovering, it is cancelled.
    void armForExpiry(Timer& timer) const;

    Load loadLike(const Letter& letter) const;  // of those with its stage, kind, sender, receiver and topic
    std::size_t countFrom(const DeviceID& sender) const;
    std::size_t count(Letter::Stage stage) const;

    // Nothing, and logged: it cannot be read.
    std::optional<Bytes> payloadOf(const Letter& letter);

    bool remembers(const std::string& name);  // names outlast their letters, the latest rememberedMax of them

private:
    using Name = std::tuple<DeviceID, std::string, DeviceID>;
    using Lane = std::tuple<Letter::Stage, Envelope::Kind, DeviceID, DeviceID, std::string>;

    Spool(const Storage& storage, sql::Database database, sql::Durability durability);

    Instant time() const;  // that only grows
    Result<void> load();
    void failed(const Error& error);
    void recover();
    Result<void> write(const Changes& changes);
    Result<void> insert(const Letter& letter, ByteView payload);
    Result<void> run(const char* statement, const Array& arguments, const sql::Statement::RowHandler& handle = {});
    void index(Letter letter);
    void unindex(const Letter& letter);

    const Storage& storage_;
    Engine& engine_;
    sql::Database database_;
    const sql::Durability durability_;
    std::map<const char*, sql::Statement> prepared_;
    std::int64_t lastSerial_ = 0;
    std::pair<std::int64_t, Bytes> latest_;    // a small payload by its serial: it is mostly asked for at once
    std::map<std::int64_t, Bytes> unwritten_;  // the payloads of letters that are not in the file yet
    std::map<std::int64_t, Letter> letters_;
    std::map<Name, std::int64_t> byName_;
    std::set<std::pair<Instant, std::int64_t>> byDue_;
    std::map<Lane, Load> loads_;
    Timer recovery_;
};

}  // namespace ether
