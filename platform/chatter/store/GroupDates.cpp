/*
 * Works out the dates of groups from the items in their chats and writes them into each chat's
 * properties. dateGroups() first loads the groups and their participants, makes a GroupView of
 * each, then lets dateBy() go through the changes from the latest to the earliest, and at last
 * stores the views. The order matters: a view must know who is in the group before a change can be
 * matched against it.
 */
#include "platform/chatter/store/GroupDates.h"

#include <algorithm>
#include <map>

#include "platform/chatter/GroupView.h"
#include "platform/values/Binary.h"

namespace {

constexpr const char* allGroups =
    "SELECT rowID, displayName, properties, lastAddressedHandle FROM chat WHERE style != 45";
constexpr const char* allParticipants =
    "SELECT c.rowID, h.ID FROM chat c JOIN chatHandle p ON p.chat = c.rowID JOIN handle h ON h.rowID = p.handle "
    "WHERE c.style != 45";
// The last column is the author: the handle if the item has one, otherwise the sender's login
// without its "P:".
constexpr const char* allChangesLatestFirst =
    "SELECT c.rowID, m.itemType, m.text, m.dateSent, m.association, coalesce(h.ID, replace(m.senderLogin, 'P:', '')) "
    "FROM message m JOIN chatMessage j ON j.message = m.rowID JOIN chat c ON c.rowID = j.chat "
    "LEFT JOIN handle h ON h.rowID = m.handle WHERE c.style != 45 AND m.itemType != 0 ORDER BY m.dateSent DESC";

Dictionary dictionaryIn(const sql::Statement& row, int column) {
    return binary::decode(row.bytes(column)).value_or(Value()).to<Dictionary>().value_or(Dictionary());
}

// The changes come with the latest first. Who is in the group, and its name, are known: the last change that has led to
// that gives the date.
void dateBy(const IMItem& change, const std::string& author, GroupView& view) {
    if (change.itemType == IMItem::Type::renaming) {
        // A renaming to another name than the present one is passed over, and once a date is set,
        // earlier renamings to the same name don't count.
        if (view.nameDate == 0 && view.name == change.text) view.nameDate = change.time;
        return;
    }
    const bool isLeaving = change.itemType == IMItem::Type::leaving;
    const bool hasGone = change.itemType != IMItem::Type::invitation;
    const std::string address = isLeaving ? author : change.association.get("member", "");
    const auto known = std::ranges::find(view.people, address, &GroupView::Person::address);
    if (known != view.people.end()) {
        // The change must agree with what is known: for a present member a removal is skipped, and
        // an earlier invitation may still give the date.
        if (known->date == 0 && known->hasGone == hasGone) known->date = change.time;
    } else if (hasGone) {
        // Someone unknown who left or was removed is added as gone. An unknown person's invitation
        // adds nobody, since the participants already say who is present.
        view.people.push_back({address, change.time, hasGone});
    }
}

}  // namespace

Result<void> dateGroups(sql::Database& store) {
    std::map<std::int64_t, IMDChat> groups;
    TRY(store.run(allGroups, {}, [&](const sql::Statement& row) {
        groups[row.integer(0)] = {
            .displayName = row.text(1), .properties = dictionaryIn(row, 2), .lastAddressedHandle = row.text(3)};
        return true;
    }));
    // The condition on the style is the same as for the groups, so no row brings in a chat that
    // was not loaded.
    TRY(store.run(allParticipants, {}, [&](const sql::Statement& row) {
        groups[row.integer(0)].participants.push_back(row.text(1));
        return true;
    }));

    std::map<std::int64_t, GroupView> views;
    for (const auto& [rowID, group] : groups) views[rowID] = GroupView::of(group);
    TRY(store.run(allChangesLatestFirst, {}, [&](const sql::Statement& row) {
        const IMItem change{.itemType = static_cast<IMItem::Type>(row.integer(1)),
                            .text = row.text(2),
                            .time = row.integer(3),
                            .association = dictionaryIn(row, 4)};
        dateBy(change, row.text(5), views[row.integer(0)]);
        return true;
    }));
    for (auto& [rowID, group] : groups) {
        // Groups without a single dated change are written back too, with the dates they had.
        views[rowID].storeIn(group, group.lastAddressedHandle, {});
        TRY(store.run("UPDATE chat SET properties = ? WHERE rowID = ?", {binary::encode(group.properties), rowID}));
    }
    return {};
}
