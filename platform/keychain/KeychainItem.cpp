/*
 * Implements the keychain calls on top of ItemTable and turns errors into statuses. Calls that
 * write pass through change, which opens a transaction or, inside one, a savepoint; copyMatching
 * goes to the table without either. Dictionaries are parsed into a Request, whole rows are worked
 * on, and the result is written by store or drop, where stamp dates a change and marks it for
 * sending. The state of a running change lives in Calls, so only calls on the same KeychainItems
 * nest.
 */
#include "platform/keychain/KeychainItem.h"

#include "platform/keychain/ItemTable.h"
#include "platform/keychain/KeychainLog.h"
#include "platform/keychain/SyncRecords.h"
#include "platform/settings/Announcements.h"
#include "platform/settings/DeviceFacts.h"

using keychain::ItemRow;
using keychain::Request;

// The calls, with errors in place of statuses. An error outside osStatusDomain is the disk's.
class KeychainItems::Calls {
public:
    explicit Calls(Device& device) : device_(device) {}

    // Runs the body as one change. Inside another one it is undone alone when it fails.
    KeychainStatus change(const std::function<Result<void>()>& body);
    KeychainStatus statusOf(const Result<void>& result);

    Result<void> add(const Dictionary& attributes, Value* result);
    Result<void> copyMatching(const Dictionary& query, Value* result);
    Result<void> update(const Dictionary& query, const Dictionary& changes);
    Result<void> remove(const Dictionary& query);

private:
    Result<void> open();
    Result<void> changeOutermost(const std::function<Result<void>()>& body);
    Result<void> changeNested(const std::function<Result<void>()>& body);

    Result<std::vector<ItemRow>> matches(const Request& query);  // at least one
    Result<void> checkAccess(const Dictionary& item) const;
    Result<Value> resultFor(const ItemRow& row, const Request& request) const;
    Result<void> insert(ItemRow& row, ByteView data);
    Result<void> store(ItemRow& row, ByteView data);
    Result<void> drop(ItemRow row, const Request& query);
    void stamp(ItemRow& row);

    Device& device_;
    std::optional<keychain::ItemTable> table_;
    // isChanging_ holds while the outermost change runs and makes further ones nest. hasUnsent_
    // gathers over all of it whether something is to be sent.
    bool isChanging_ = false, hasUnsent_ = false;
    Error diskFailure_;  // SQLite may have ended the open transaction over it
};

KeychainStatus KeychainItems::Calls::change(const std::function<Result<void>()>& body) {
    return statusOf(isChanging_ ? changeNested(body) : changeOutermost(body));
}

Result<void> KeychainItems::Calls::changeOutermost(const std::function<Result<void>()>& body) {
    // Comes before isChanging_ is set, so that a failed open does not leave later calls nesting in
    // a change that never began.
    TRY(open());
    isChanging_ = true;
    hasUnsent_ = false;
    diskFailure_ = {};
    const Result<void> result = table_->database().transaction(sql::Database::Access::write, [&] {
        const Result<void> done = body();
        // A disk failure wins over what the body returns. The body may have ignored the status of
        // a call in it, but the transaction may be lost, so the whole must not report success.
        return diskFailure_ ? diskFailure_ : done.error();
    });
    isChanging_ = false;
    // Announced after the transaction, so that whoever listens finds the changes stored.
    if (result && hasUnsent_) announce(kKeychainUnsentChangesName);
    return result;
}

Result<void> KeychainItems::Calls::changeNested(const std::function<Result<void>()>& body) {
    // The transaction may be gone, and anything run now would be stored apart from the rest.
    if (diskFailure_) return diskFailure_;
    sql::Database& database = table_->database();
    TRY(database.run("SAVEPOINT nested"));
    const Result<void> result = body();
    // ROLLBACK TO undoes the changes but keeps the savepoint, so RELEASE follows in both cases.
    // Deeper nesting can reuse the name, for SQLite takes the latest savepoint that has it.
    if (!result) TRY(database.run("ROLLBACK TO nested"));
    TRY(database.run("RELEASE nested"));
    return result;
}

KeychainStatus KeychainItems::Calls::statusOf(const Result<void>& result) {
    if (result) return kKeychainSuccess;
    // Errors of this domain are answers for the caller. Others are kept in diskFailure_, also
    // those of a copyMatching inside a transaction, and make the outermost change fail.
    if (result.error().domain == osStatusDomain) return static_cast<KeychainStatus>(result.error().code);
    keychainLog.error("The keychain fails: %{public}s", result.error().description());
    diskFailure_ = result.error();
    return kKeychainDiskFailure;
}

Result<void> KeychainItems::Calls::open() {
    if (!table_) table_ = TRY(keychain::ItemTable::open(device_));
    return {};
}

Result<void> KeychainItems::Calls::add(const Dictionary& attributes, Value* result) {
    const Request request = TRY(Request::parse(attributes, Request::Use::write));
    if (!request.attributes.contains(kKeychainClass)) return statusError(kKeychainBadQuery);
    // The defaults come before the access check, which depends on the accessibility.
    ItemRow row{.reference = table_->newReference(), .attributes = keychain::withDefaults(request.attributes)};
    TRY(checkAccess(row.attributes));
    row.attributes[kKeychainAttrCreationDate] = device_.engine.wallTime();
    TRY(insert(row, request.data.value_or(Bytes())));
    if (result) *result = TRY(resultFor(row, request));
    return {};
}

Result<void> KeychainItems::Calls::copyMatching(const Dictionary& query, Value* result) {
    const Request request = TRY(Request::parse(query, Request::Use::query));
    std::vector<ItemRow> rows = TRY(matches(request));
    // matches gives at least one row or fails, so this can only shorten the list, and there is a
    // front to take below. With takesAll even a single item comes in an array.
    if (!request.takesAll) rows.resize(1);
    Array results;
    for (const ItemRow& row : rows) results.push_back(TRY(resultFor(row, request)));
    if (result) *result = request.takesAll ? Value(std::move(results)) : std::move(results.front());
    return {};
}

Result<void> KeychainItems::Calls::update(const Dictionary& query, const Dictionary& changes) {
    const Request request = TRY(Request::parse(query, Request::Use::query));
    const Request wanted = TRY(Request::parse(changes, Request::Use::write));
    const std::vector<ItemRow> rows = TRY(matches(request));
    for (const ItemRow& old : rows) {
        ItemRow row = old;
        row.attributes.merge(wanted.attributes);
        // Needed again after the merge: changes that turn syncing on may leave the item without a
        // view.
        row.attributes = keychain::withDefaults(std::move(row.attributes));
        // Checked for the old and the new accessibility, so an update can neither start from nor
        // lead to one that the lock state rules out now.
        TRY(checkAccess(old.attributes));
        TRY(checkAccess(row.attributes));
        // Without new data the old is unsealed, since store seals afresh.
        const Bytes data = wanted.data ? *wanted.data : TRY(table_->unseal(old));
        // A new label leaves the identity alone and is stored in place. A new account changes it,
        // which makes this another item.
        if (keychain::identityOf(row.attributes) == keychain::identityOf(old.attributes)) {
            TRY(store(row, data));
        } else {
            // Dropping first frees the place of a travelling item, so that insert does not report
            // kKeychainFull for a number that stays the same. When insert fails, the enclosing
            // change undoes the drop.
            TRY(drop(old, request));
            TRY(insert(row, data));
        }
    }
    return {};
}

Result<void> KeychainItems::Calls::remove(const Dictionary& query) {
    const Request request = TRY(Request::parse(query, Request::Use::query));
    const std::vector<ItemRow> rows = TRY(matches(request));
    for (const ItemRow& row : rows) TRY(drop(row, request));
    return {};
}

Result<std::vector<ItemRow>> KeychainItems::Calls::matches(const Request& query) {
    if (keychain::ItemTable::isAbsent(device_)) return statusError(kKeychainItemNotFound);
    TRY(open());
    std::vector<ItemRow> rows = TRY(table_->matching(query));
    if (rows.empty()) return statusError(kKeychainItemNotFound);
    return rows;
}

Result<void> KeychainItems::Calls::checkAccess(const Dictionary& item) const {
    const Facts state(device_);
    // Items for the unlocked state need the device unlocked now; for the others one unlock since
    // boot is enough.
    if (keychain::needsUnlockedBag(item) ? state.isUnlocked() : state.wasUnlockedSinceBoot()) return {};
    return statusError(kKeychainInteractionNotAllowed);
}

Result<Value> KeychainItems::Calls::resultFor(const ItemRow& row, const Request& request) const {
    Dictionary result = request.returnsAttributes ? row.attributes : Dictionary();
    if (request.returnsReference) result[kKeychainValuePersistentRef] = row.reference;
    // Only the data depends on the lock state; attributes and references are given out without the
    // check.
    if (request.returnsData) {
        TRY(checkAccess(row.attributes));
        result[kKeychainValueData] = TRY(table_->unseal(row));
    }
    // A single value comes bare: asked for data alone, the caller gets the bytes; asked for data
    // and reference, a dictionary of two. Asked for nothing, it gets null.
    if (result.size() > 1) return result;
    return result.empty() ? Value() : result.begin()->value;
}

Result<void> KeychainItems::Calls::insert(ItemRow& row, ByteView data) {
    if (const auto there = TRY(table_->withIdentity(keychain::identityOf(row.attributes)))) {
        if (there->state == ItemRow::live) return statusError(kKeychainDuplicateItem);
        // Takes over the date of the deleted row when that is later, so that stamp goes past it.
        // With a deletion at 12:00:10 and a clock at 12:00:05, the new item is dated 12:00:10.001.
        row.attributes[kKeychainAttrModificationDate] =
            std::max(keychain::modificationDateOf(row.attributes), keychain::modificationDateOf(there->attributes));
    }
    if (keychain::travels(row.attributes) && TRY(table_->travellingCount()) >= keychain::syncedItemsMax)
        return statusError(kKeychainFull);
    return store(row, data);
}

Result<void> KeychainItems::Calls::store(ItemRow& row, ByteView data) {
    // Goes first, because the date it sets counts towards the size and must be in the row that put
    // encodes.
    stamp(row);
    if (!keychain::fitsBounds(row.attributes, data)) return statusError(kKeychainBadQuery);
    TRY(table_->seal(row, data));
    return table_->put(row);
}

Result<void> KeychainItems::Calls::drop(ItemRow row, const Request& query) {
    // An item that does not travel leaves no trace, as there is no synced version to hold back.
    if (!keychain::travels(row.attributes)) return table_->erase(row);
    row.state = query.usesTombstones ? ItemRow::deleted : ItemRow::deletedHereOnly;
    // stamp sets this again for a deletion that is to be sent. One made without tombstones is not
    // stamped, so it keeps its old date and stays here.
    row.unsent = false;
    row.sealed = {};
    if (query.usesTombstones) stamp(row);
    return table_->put(row);
}

// A change must win over the version that it replaces, whatever the clocks say.
void KeychainItems::Calls::stamp(ItemRow& row) {
    constexpr double leastStepSeconds = 0.001;
    // The earlier date plus a millisecond is the floor, which matters when the clock was set back.
    row.attributes[kKeychainAttrModificationDate] =
        std::max(device_.engine.wallTime(), keychain::modificationDateOf(row.attributes).plusSeconds(leastStepSeconds));
    row.origin = Facts(device_).get(facts::deviceID);
    row.unsent = keychain::travels(row.attributes);
    hasUnsent_ |= row.unsent;
}

KeychainItems::KeychainItems(Device& device) : calls_(std::make_unique<Calls>(device)) {}

// Defaulted here, where Calls is complete, as its deletion requires.
KeychainItems::~KeychainItems() = default;

KeychainStatus KeychainItems::add(const Dictionary& attributes, Value* result) {
    return calls_->change([&] { return calls_->add(attributes, result); });
}

KeychainStatus KeychainItems::copyMatching(const Dictionary& query, Value* result) {
    // Takes no write transaction. Inside one it reads through the same table and so sees the
    // changes made so far.
    return calls_->statusOf(calls_->copyMatching(query, result));
}

KeychainStatus KeychainItems::update(const Dictionary& query, const Dictionary& changes) {
    return calls_->change([&] { return calls_->update(query, changes); });
}

KeychainStatus KeychainItems::remove(const Dictionary& query) {
    return calls_->change([&] { return calls_->remove(query); });
}

KeychainStatus KeychainItems::transaction(const std::function<KeychainStatus()>& body) {
    // Calls that the body makes on this object nest as savepoints. Any status but success undoes
    // them together, also those that succeeded.
    return calls_->change([&] {
        const KeychainStatus status = body();
        return status == kKeychainSuccess ? Error() : statusError(status);
    });
}

KeychainStatus KeychainItemAdd(const Dictionary& attributes, Value* result) {
    // A new object for the call, so this does not join a transaction that runs on another
    // KeychainItems.
    return KeychainItems().add(attributes, result);
}

KeychainStatus KeychainItemCopyMatching(const Dictionary& query, Value* result) {
    return KeychainItems().copyMatching(query, result);
}

KeychainStatus KeychainItemUpdate(const Dictionary& query, const Dictionary& changes) {
    return KeychainItems().update(query, changes);
}

KeychainStatus KeychainItemDelete(const Dictionary& query) { return KeychainItems().remove(query); }

std::string_view KeychainStatusText(KeychainStatus status) {
    switch (status) {
        case kKeychainSuccess: return "success";
        case kKeychainItemNotFound: return "there is no such item";
        case kKeychainInteractionNotAllowed: return "the device is locked";
        case kKeychainDuplicateItem: return "there is such an item already";
        case kKeychainBadQuery: return "the item is too large, or its attributes are wrong";
        case kKeychainFull: return "there are too many synced items";
        // Stands for kKeychainDiskFailure and for codes that are not listed.
        default: return "the keychain cannot be read or written";
    }
}
