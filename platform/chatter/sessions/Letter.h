#pragma once

#include "platform/chatter/GroupView.h"
#include "platform/chatter/transfers/Parcel.h"

// What goes from one device's session to another's. Who sent it is not in it: the neighbourhood says so.
struct Letter {
    enum class Kind : std::uint8_t { none, item, receipt, deletion, group };

    // A group as the sender sees it. A program without a view knows no dates, and reads only what stands before it.
    struct Group {
        std::string identifier, groupID, displayName;
        std::vector<std::string> members;  // the sender too
        std::optional<GroupView> view;

        static void fields(auto& group, auto field) {
            field("identifier", group.identifier);
            field("groupID", group.groupID);
            field("displayName", group.displayName);
            field("members", group.members);
            field("view", group.view);
        }
    };

    Kind kind = Kind::none;
    Dictionary item;  // an item's keys; of a receipt only "GUID"
    std::optional<Group> group;
    std::string to, from;  // of a copy for the user's own devices: the other side, and the address that was used
    Receipt receipt = Receipt::delivered;
    MessageTime time = 0;  // of a receipt or a deletion; else of its posting, 0 in those of earlier programs
    Dictionary command;    // of a deletion
    Parcels parcels;       // of a message

    static void fields(auto& letter, auto field) {
        field("kind", letter.kind);
        field("item", letter.item);
        field("group", letter.group);
        field("to", letter.to);
        field("from", letter.from);
        field("receipt", letter.receipt);
        field("date", letter.time);
        field("command", letter.command);
        field("files", letter.parcels);
    }
};

// Of an item, what its author decides: without its state on any device, and with nothing nested in it. Nothing for one
// that is out of bounds.
std::optional<IMItem> contentOf(const IMItem& item);

// A GUID, an address or a room name: short, and with nothing in it that a terminal would obey.
bool isProperName(std::string_view name);
bool isProperDisplayName(std::string_view name);

Letter::Group groupLetter(const IMDChat& chat, const std::string& author);
// As its author sees it, after his item. Nothing for one that is out of bounds.
std::optional<GroupView> viewIn(const Letter::Group& group, const std::string& author, const IMItem& item);
