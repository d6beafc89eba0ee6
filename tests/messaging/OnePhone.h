/*
 * Narrows TestMessaging to one signed-in phone, so that tests can call inDaemon, listen and logged
 * without naming a device. A test fills the daemon's database through store, with chats made by
 * chatWith, then asks a listener or a program for them and compares the replies by GUID.
 */
#pragma once

#include <gmock/gmock.h>

#include "tests/messaging/TestMessaging.h"

// The fixture of the tests that need only one device's daemon.
struct OnePhone : testing::Test, TestMessaging {
    using Texts = std::vector<std::string>;

    // The call below must be qualified: this name hides the base's, so an unqualified call would
    // not find the version that takes a device.
    template <class Function>
    auto inDaemon(Function function) {
        return TestMessaging::inDaemon(phone, function);
    }
    TestListener& listen(Capabilities capabilities, std::string listenerID = {}) {
        return TestMessaging::listen(phone, capabilities, std::move(listenerID));
    }
    int logged(std::string_view piece) const { return phone.log->count(piece); }

    static IMDChat chatWith(const std::string& identifier, const std::string& service = "Quillet",
                            ChatStyle style = oneToOneChatStyle) {
        return {.guid = IMCopyGUIDForChat(identifier, service, style),
                .chatIdentifier = identifier,
                .style = style,
                .serviceName = service,
                .participants = {"bob@example.com"}};
    }

    // Puts an item straight into the store, as the newest of its chat. Nobody is told.
    void store(IMItem item, const IMDChat& chat = chatWith("bob@example.com")) {
        // The chat decides service and handle, whatever the caller put into the item.
        item.service = chat.serviceName;
        item.handle = chat.participants.front();
        // Times run 1, 2, 3 over all chats of the test, so the order of the calls is the order of
        // the messages.
        item.time = ++lastTime;
        inDaemon([&](IMDaemon& daemon) {
            Chatterstore& store = daemon.hub.store;
            *store.messages.addItem(*store.messages.storeItem(item), *store.chats.storeChat(chat));
        });
    }

    // A value that is no array counts as an empty one, so a missing reply gives no GUIDs.
    static Texts guidsIn(const Value& items) {
        return guidsOf(CHBCreateIMMessageItemsFromSerializedArray(items.to<Array>().value_or(Array())));
    }

    // Must stay above parleyd: members are initialised in this order, and parleydOf looks up what
    // addPhone has entered.
    TestDevice& phone = addPhone("Ann", "ann@example.com", "+15550100");
    TestProgram& parleyd = parleydOf(phone);
    MessageTime lastTime = 0;
};
