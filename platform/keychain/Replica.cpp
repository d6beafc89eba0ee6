/*
 * Keeps this device's synced items in step with those of the account's other devices. Outgoing
 * changes are collected by unsent(), and record() later stores in one transaction what was
 * delivered, what was received and how far the sync has come. Of two versions of an item the later
 * one wins, by modification date and then by origin. followFacts() compares the stored position
 * with the signed-in account and decides whether synced items stay or are set aside. Programs are
 * told of changes only after the transaction has succeeded.
 */
#include "platform/keychain/Replica.h"

#include <algorithm>

#include "platform/keychain/KeychainLog.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Announcements.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Binary.h"

namespace keychain {
namespace {

std::string viewOf(const Dictionary& item) { return item.get(kKeychainAttrSyncViewHint, ""); }

// Pairs compare by date first and by origin on a tie, so devices that see the same two versions
// choose the same one: (5, "b") beats (5, "a").
std::pair<Date, std::string> versionOf(const ItemRow& row) { return {modificationDateOf(row.attributes), row.origin}; }

// Also with other views it begins at the first change: those of a view that was off were passed over.
Position beginningBy(const Facts& known) {
    return {known.get(facts::accountName), known.get(facts::accountIdentifier),
            textsIn(known.get(facts::keychainViewsOff))};
}

bool haveOneAccount(const Position& a, const Position& b) {
    return a.account == b.account && a.accountID == b.accountID;
}

// Two people differ in both. One name with another identifier is a new account server; another name with the same
// identifier, or both without any, is a corrected address.
bool areOnePerson(const Position& a, const Position& b) {
    // The identifier counts only if both names are there. Otherwise a first sign-in with no
    // identifier on either side would pass for a corrected address.
    return a.account == b.account || (a.accountID == b.accountID && !a.account.empty() && !b.account.empty());
}

// Nothing unless the content is an item that travels, and the one that the change says it is.
std::optional<Request> contentOf(const Change& change) {
    // Bytes that cannot be decoded become an empty dictionary, which fails below for want of a
    // class.
    const auto content = binary::decode(change.content).value_or(Value()).to<Dictionary>();
    const Result<Request> item = Request::parse(content.value_or(Dictionary()), Request::Use::query);
    if (!item || !travels(item->attributes) || !item->attributes.contains(kKeychainClass)) return {};
    // apply() looks up and compares by the change's own key and date but stores the content. If
    // they disagreed, it would check one item and write another.
    const bool agrees = identityOf(item->attributes) == change.key && viewOf(item->attributes) == change.view &&
                        modificationDateOf(item->attributes) == change.modified;
    return agrees ? std::optional(*item) : std::nullopt;
}

}  // namespace

Result<Replica> Replica::open(Device& device) { return Replica(device, TRY(ItemTable::open(device))); }

Result<Replica::State> Replica::state() { return recordFields::decode<State>(TRY(table_.syncState())); }

Result<void> Replica::change(const std::function<Result<void>(State&)>& body) {
    // The state is read inside the write transaction, so no other writer can change it between
    // this read and the store. If the body fails, the state is not stored.
    return table_.database().transaction(sql::Database::Access::write, [&]() -> Result<void> {
        State stored = TRY(state());
        TRY(body(stored));
        return table_.setSyncState(recordFields::encode(stored));
    });
}

Result<Position> Replica::followFacts() {
    Position position = TRY(state()).position;
    const Position wanted = beginningBy(TRY(Facts(*device_).read()));
    // The usual case ends here without a write transaction. Otherwise facts and state are read
    // again inside it, as either may have changed since.
    if (haveOneAccount(position, wanted) && position.viewsOff == wanted.viewsOff) return position;
    bool changesHands = false;
    TRY(change([&](State& stored) -> Result<void> {
        const Facts known = TRY(Facts(*device_).read());
        const Position before = std::exchange(stored.position, beginningBy(known));
        // With the same account only the views differ, so the epoch still holds and the peers
        // stay. With another account both start afresh.
        if (haveOneAccount(before, stored.position))
            stored.position.epoch = before.epoch;
        else
            stored.peers = {};
        position = stored.position;
        changesHands = !areOnePerson(before, position);
        // Deletions noted while nobody was signed in could otherwise be sent to the account that
        // begins now.
        if (before.account.empty()) TRY(table_.dropDeletions());
        if (changesHands) TRY(table_.setAside(before.account, known.get(facts::deviceID)));
        return table_.takeBack(position.account);
    }));
    if (changesHands) announce(kKeychainSyncedChangesName);
    return position;
}

Result<void> Replica::beginEpoch(const std::string& epoch) {
    // In one transaction, so that a new epoch cannot be stored while items still count as sent in
    // the one before.
    return change([&](State& stored) {
        stored.position.epoch = epoch;
        stored.position.applied = 0;
        return table_.markAllUnsent();
    });
}

Result<bool> Replica::hasUnsent(const std::vector<std::string>& viewsOff) {
    bool found = false;
    TRY(table_.eachUnsent([&](const ItemRow& row) {
        // The callback's answer says whether to go on, so the walk ends at the first change in a
        // view that is on.
        found = !std::ranges::count(viewsOff, viewOf(row.attributes));
        return !found;
    }));
    return found;
}

Result<std::vector<Change>> Replica::unsent(const std::vector<std::string>& viewsOff, std::set<Bytes>& passedOver) {
    Batch batch;
    Error failure;
    TRY(table_.eachUnsent([&](const ItemRow& row) {
        const Bytes key = identityOf(row.attributes);
        if (std::ranges::count(viewsOff, viewOf(row.attributes)) || passedOver.contains(key)) return true;
        // Damage concerns one item: its key goes into the caller's set, so the next call with that
        // set does not try it again. Any other error ends the walk and is returned in place of the
        // changes gathered so far.
        if (Result<Change> made = changeOf(row)) {
            batch.add(*std::move(made));
        } else if (!isDamage(made.error())) {
            failure = made.error();
            return false;
        } else {
            keychainLog.error("An item cannot be sent: %{public}@", made.error());
            passedOver.insert(key);
        }
        return !batch.isFull();
    }));
    if (failure) return failure;
    return std::move(batch.changes);
}

Result<Change> Replica::changeOf(const ItemRow& row) {
    const bool deleted = row.state != ItemRow::live;
    Dictionary content = row.attributes;
    // A deletion carries its attributes without data, so nothing has to be unsealed for it.
    if (!deleted) content[kKeychainValueData] = TRY(table_.unseal(row));
    return Change{
        identityOf(row.attributes), viewOf(row.attributes), modificationDateOf(row.attributes), row.origin, deleted,
        binary::encode(content)};
}

Result<void> Replica::record(const Progress& progress) {
    bool applied = false;
    TRY(change([&](State& stored) -> Result<void> {
        if (!haveOneAccount(stored.position, progress.state.position)) return {};  // somebody else's by now
        for (const Change& ours : progress.delivered) TRY(markSent(ours));
        // TRY is evaluated for every change, as |= does not stop at the first true.
        for (const Change& theirs : progress.received) applied |= TRY(apply(theirs));
        stored = progress.state;
        return progress.delivered.empty() && !applied ? Result<void>() : table_.dropSurplusDeletions();
    }));
    if (applied) announce(kKeychainSyncedChangesName);
    return {};
}

Result<void> Replica::markSent(const Change& change) {
    // If an item was sent with date 10 and updated at 11 meanwhile, the versions differ and the
    // later one stays unsent.
    std::optional<ItemRow> row = TRY(table_.withIdentity(change.key));
    if (!row || versionOf(*row) != change.version()) return {};  // changed again meanwhile
    row->unsent = false;
    return table_.put(*row);
}

Result<bool> Replica::apply(const Change& change) {
    const std::optional<Request> item = contentOf(change);
    // Answers false and no error, so that one bad item does not undo the whole record().
    if (!item) {
        keychainLog.warning("Passing over a malformed item from %{public}s", change.origin);
        return false;
    }
    const std::optional<ItemRow> there = TRY(table_.withIdentity(change.key));
    // An equal version is one that is here already, so receiving a change twice has no effect.
    if (there && (!travels(there->attributes) || versionOf(*there) >= change.version())) return false;

    // A live item keeps its reference, so one that a program has stored still finds it after the
    // update. An item that comes back after its deletion gets a new one.
    ItemRow row{.reference = there && there->state == ItemRow::live ? there->reference : table_.newReference(),
                .attributes = item->attributes,
                .origin = change.origin,
                .state = change.deleted ? ItemRow::deleted : ItemRow::live};
    if (!change.deleted) TRY(table_.seal(row, item->data.value_or(Bytes())));
    TRY(table_.put(row));
    return true;
}

void followAccount(Device& device) {
    // Both must hold: with an account signed in, the position has to be recorded even if there are
    // no items yet.
    if (ItemTable::isAbsent(device) && Facts(device).get(facts::accountName).empty()) return;
    Result<Replica> replica = Replica::open(device);
    const Error failure = replica ? replica->followFacts().error() : replica.error();
    if (failure) keychainLog.error("The keychain cannot follow the account just now: %{public}@", failure);
}

}  // namespace keychain
