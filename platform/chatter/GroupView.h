#pragma once

#include "platform/chatter/IMDChat.h"

// A group as one member knows it: who is in it, who has gone, and its name. Of all that is said about somebody, and of
// all names, the latest counts. So whoever has heard the same agrees, in whatever order it came.
struct GroupView {
    struct Person {
        std::string address;
        MessageTime date = 0;  // of the last coming or going; 0: nobody has said when
        bool hasGone = false;

        static void fields(auto& person, auto field) {
            field("ID", person.address);
            field("date", person.date);
            field("hasGone", person.hasGone);
        }
    };

    static constexpr std::size_t peopleMax = 256;  // those who have gone counted

    std::vector<Person> people;
    std::string name;
    MessageTime nameDate = 0;  // likewise

    static GroupView of(const IMDChat& chat);
    // The chat's members and name follow from it. `address` is the one that the user now has there, `own` are all.
    void storeIn(IMDChat& chat, const std::string& address, const std::vector<std::string>& own) const;

    const Person* find(std::string_view address) const;  // nullptr: nothing is known of them
    bool has(std::string_view address) const;            // as a member
    std::vector<std::string> members() const;

    // Both answer whether that was news. Of another view, what has no date is none for whoever knows the group: an
    // earlier version's program may say it long after.
    bool learn(const Person& said);
    bool learn(const GroupView& other);

    // Does what the author's item says: now, or just after what it replaces, so that a clock that was ahead once does
    // not win from then on.
    void follow(const IMItem& change, const std::string& author, MessageTime now);

    static void fields(auto& view, auto field) {
        field("people", view.people);
        field("name", view.name);
        field("nameDate", view.nameDate);
    }

private:
    void keepBounds();
};

// The user writes in his group under this address, which may be new there. In a full group his former one goes.
void enterAs(const std::string& address, const std::vector<std::string>& own, IMDChat& group, MessageTime now);
// Takes over what a letter says of its chat besides the item.
void learnView(IMDChat& chat, const IMDChat& seenBySender, const std::vector<std::string>& own);
// Whoever has gone is shown nothing of what was written since. The chat is given before and after its sender's view.
bool isForUser(const IMItem& item, const IMDChat& before, const IMDChat& after);
