/*
 * Merges what members say about a group into one view and writes the result back into the chat. A
 * view is read with of(), changed by learn() for what others say or by follow() for a single item,
 * and put back with storeIn(), which also derives the participants, the name and the mark that the
 * user has left. Dates decide each conflict, with fixed rules for ties, so the order of arrival
 * does not matter. The free functions at the end run this cycle for a user who writes and for a
 * letter that comes in.
 */
#include "platform/chatter/GroupView.h"

#include <algorithm>

namespace {

constexpr const char* chatPropertyView = "view";

// Compared by date first; at the same date, having gone outranks being in. {5, gone} thus replaces
// {5, in}, but never the other way round.
auto ageOf(const GroupView::Person& person) { return std::pair(person.date, person.hasGone); }

}  // namespace

GroupView GroupView::of(const IMDChat& chat) {
    if (const auto* stored = chat.properties.find<Dictionary>(chatPropertyView))
        return recordFields::decode<GroupView>(*stored);
    // Without a stored view one is made from the chat's own fields. Its people have date 0, so any
    // dated word about them wins.
    GroupView view{.name = chat.displayName};
    for (const std::string& participant : chat.participants) view.people.push_back({participant});
    if (!chat.lastAddressedHandle.empty()) view.people.push_back({chat.lastAddressedHandle, 0, chat.hasLeft()});
    return view;
}

// An address that the user has given up stays among the members, but not here among the others.
void GroupView::storeIn(IMDChat& chat, const std::string& address, const std::vector<std::string>& own) const {
    // Read before the new view is stored below, as of() would then return the new one and no
    // difference would be found.
    const GroupView before = of(chat);
    bool isIn = false, hasGone = false;
    for (const Person& person : people) {
        if (person.address == address || std::ranges::count(own, person.address)) {
            (person.hasGone ? hasGone : isIn) = true;
        } else if (before.has(person.address) != !person.hasGone) {
            // Participants are touched just where membership has changed, so the others keep their
            // order. Erasing first avoids a double entry.
            std::erase(chat.participants, person.address);
            if (!person.hasGone) chat.participants.push_back(person.address);
        }
    }
    // One own address that is in outweighs others that have gone. If the view knows none of them,
    // the mark stays as it was.
    if (isIn)
        chat.properties.erase(chatPropertyHasLeft);
    else if (hasGone)
        chat.properties[chatPropertyHasLeft] = true;
    chat.displayName = name;
    chat.lastAddressedHandle = address;
    chat.properties[chatPropertyView] = recordFields::encode(*this);
}

const GroupView::Person* GroupView::find(std::string_view address) const {
    const auto found = std::ranges::find(people, address, &Person::address);
    return found == people.end() ? nullptr : &*found;
}

bool GroupView::has(std::string_view address) const {
    const Person* person = find(address);
    return person && !person->hasGone;
}

std::vector<std::string> GroupView::members() const {
    std::vector<std::string> addresses;
    for (const Person& person : people)
        if (!person.hasGone) addresses.push_back(person.address);
    return addresses;
}

bool GroupView::learn(const Person& said) {
    const auto known = std::ranges::find(people, said.address, &Person::address);
    if (known == people.end()) {
        people.push_back(said);
        return true;
    }
    if (ageOf(said) <= ageOf(*known)) return false;
    *known = said;
    return true;
}

bool GroupView::learn(const GroupView& other) {
    // Taken before the loop, which fills people: otherwise the first person learned would make the
    // group known, and the rest without a date would be skipped.
    const bool isKnown = !people.empty();
    bool isNews = false;
    for (const Person& person : other.people)
        if (!isKnown || person.date > 0) isNews |= learn(person);
    // Two names of the same date are decided by their text, the greater one winning, so that all
    // sides choose alike.
    if ((!isKnown || other.nameDate > 0) && std::tie(other.nameDate, other.name) > std::tie(nameDate, name)) {
        name = other.name;
        nameDate = other.nameDate;
        isNews = true;
    }
    keepBounds();
    return isNews;
}

// When several were added at once, the last are too many for everybody.
void GroupView::keepBounds() {
    // Members rank above those who have gone, then the later date, then the greater address. The
    // maximum is therefore the newest member, who is put out but keeps the date, so that hearing
    // the same invitation again does not bring him back. The minimum is whoever went longest ago,
    // who is forgotten first.
    const auto later = [](const Person& one, const Person& other) {
        return std::tuple(!one.hasGone, one.date, one.address) < std::tuple(!other.hasGone, other.date, other.address);
    };
    while (members().size() > groupMembersMax) std::ranges::max_element(people, later)->hasGone = true;
    while (people.size() > peopleMax) people.erase(std::ranges::min_element(people, later));
}

void GroupView::follow(const IMItem& change, const std::string& author, MessageTime now) {
    if (change.isMessage()) return;
    if (change.itemType == IMItem::Type::renaming) {
        name = change.text;
        nameDate = std::max(now, nameDate + 1);
        return;
    }
    const bool isLeaving = change.itemType == IMItem::Type::leaving;
    const std::string address = isLeaving ? author : change.association.get("member", "");
    const Person* known = find(address);
    // The date is at least 1, since 0 would mean that nobody has said when. If 1000000 is known
    // and now is 5, the change gets 1000001 and wins.
    learn(Person{address, std::max(now, known ? known->date + 1 : 1), change.itemType != IMItem::Type::invitation});
    keepBounds();
}

void enterAs(const std::string& address, const std::vector<std::string>& own, IMDChat& group, MessageTime now) {
    GroupView view = GroupView::of(group);
    const bool isIn = std::ranges::any_of(own, [&](const std::string& each) { return view.has(each); });
    // He may have gone back to one that has gone from the group.
    if (const GroupView::Person* known = view.find(address); !known || !isIn)
        view.learn(GroupView::Person{address, known ? known->date + 1 : 1});
    // Learning a single person does not enforce the bounds, so the group may be one too large
    // here. The members who are missing from the participants are the user's other addresses, and
    // they leave until the group fits.
    for (const std::string& member : view.members())
        if (view.members().size() > groupMembersMax && member != address && !group.hasParticipant(member))
            view.follow({.itemType = IMItem::Type::leaving}, member, now);
    view.storeIn(group, address, own);
}

void learnView(IMDChat& chat, const IMDChat& seenBySender, const std::vector<std::string>& own) {
    // A sender's view that names no address leaves the chat's own in force.
    const std::string address =
        seenBySender.lastAddressedHandle.empty() ? chat.lastAddressedHandle : seenBySender.lastAddressedHandle;
    if (!seenBySender.accountID.empty()) chat.accountID = seenBySender.accountID;
    if (chat.isGroup()) {
        GroupView view = GroupView::of(chat);
        view.learn(GroupView::of(seenBySender));
        view.storeIn(chat, address, own);
    }
    chat.lastAddressedHandle = address;
}

bool isForUser(const IMItem& item, const IMDChat& before, const IMDChat& after) {
    // An item that comes with the news of the user's going or return is still shown, since he must
    // have been out both before and after to miss it.
    if (item.isFromMe() || !before.hasLeft() || !after.hasLeft()) return true;
    const GroupView view = GroupView::of(after);
    const GroupView::Person* user = view.find(after.lastAddressedHandle);
    // Someone who went at 50 sees an item of time 50, but not one of 51. If nothing is known of
    // his address, the item is hidden.
    return user && item.time <= user->date;
}
