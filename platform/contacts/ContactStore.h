#pragma once

#include "platform/contacts/Contact.h"
#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

// A place in the change history of one database.
struct ChangeAnchor {
    std::string database;
    std::int64_t sequence = 0;

    std::string description() const { return database + ":" + std::to_string(sequence); }
    auto operator<=>(const ChangeAnchor&) const = default;
};

struct ContactChange {
    enum class Type { added, updated, deleted };

    Type type;
    std::string identifier;
    std::optional<Contact> contact;  // of added and updated: as it is now; nothing when it has been deleted since
};

// All changes since the anchor that a client cleared last.
struct ChangeHistory {
    bool changesTruncated = false;  // older ones are missing: read all contacts again
    ChangeAnchor latestChangeAnchor;
    std::vector<ContactChange> changes;  // oldest first, and still without their contacts
};

// The user's address book with its change history: one database for each device, which all its programs share and
// which is made at the first use. For any thread; every call does its work on the caller's.
class ContactStore {
public:
    // Answers whether to go on. It runs inside the call, and must neither wait nor use the store.
    template <class T>
    using Visitor = std::function<bool(const T&)>;
    enum class Blocked { no, yes };

    // How many changes are kept for clients that do not clear theirs.
    static constexpr std::int64_t historyLengthMax = 20'000;

    explicit ContactStore(const Device& device = Device::current());
    ~ContactStore();

    // In the order of their identifiers.
    Result<void> enumerateContacts(ContactKeys keys, const Visitor<Contact>& visit);
    Result<std::optional<Contact>> contact(std::string_view identifier, ContactKeys keys = allContactKeys);
    Result<std::optional<Contact>> meCard();
    // Those whose addresses and numbers are blocked for incoming communication.
    Result<std::vector<Contact>> blockedContacts(ContactKeys keys);

    // Each is one transaction, after which the observers are told.
    Result<void> save(std::span<const Contact> contacts, Blocked blocked = Blocked::no);  // adds or replaces
    Result<void> save(const Contact& contact, Blocked blocked = Blocked::no) { return save({&contact, 1}, blocked); }
    Result<void> remove(std::string_view identifier);
    Result<void> setMeCard(std::string_view identifier);

    // For changes made on a queue of any program that has a line to the launcher. Quick changes may merge.
    static Subscription observe(std::shared_ptr<Queue> queue, Task changed);

    // A client's history begins with its first registration, and stays the same at every fetch until it is cleared.
    Result<void> registerChangeHistoryClientIdentifier(std::string_view client);
    Result<ChangeHistory> changeHistory(std::string_view client);
    Result<void> enumerateContactChanges(const ChangeHistory& history, ContactKeys keys,
                                         const Visitor<ContactChange>& visit);
    Result<void> clearChangeHistory(std::string_view client, const ChangeAnchor& upTo);  // on disk when it returns

private:
    struct State;
    const std::unique_ptr<State> state_;
};
