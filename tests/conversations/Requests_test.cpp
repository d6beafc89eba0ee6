// The requests that are forwarded to sessions, and those on accounts, chats and stored messages.

#include <gtest/gtest.h>

#include "tests/conversations/TestConversations.h"

namespace {

// A chat's GUID joins service, style and identifier with slashes. 45 is the one-to-one style,
// which some requests below pass as a bare number.
constexpr const char* withAnn = "Quillet/45/ann@example.com";

struct Requests : testing::Test, TestConversations {
    // Puts the three arguments that name a chat in front of the others, in the order that the
    // requests with ForIDs:style:onServices: take them: naming({upToTwo, 3}) becomes {{Ann},
    // one-to-one style, {Quillet}, upToTwo, 3}.
    static Array naming(Array rest, const std::string& service = quilletServiceName) {
        rest.insert(rest.begin(), {Array{annsAddress}, oneToOneChatStyle, Array{service}});
        return rest;
    }
    // Asks the daemon itself rather than a listener. An unknown account gives an empty dictionary,
    // so a test can check that an account is gone without touching a null pointer.
    Dictionary infoOf(const std::string& accountID) {
        return inDaemon(bob, [&](IMDaemon& daemon) {
            const IMDAccount* account = daemon.hub.accounts.accountForAccountID(accountID);
            return account ? account->accountInfoToPost() : Dictionary();
        });
    }

    // What this listener hears piles up until take() fetches it by name or heard is cleared, so a
    // count covers everything since then.
    TestListener& bobsApp = app(bob);
    const std::string account = accountOf(bob);
};

TEST_F(Requests, AForwardNeedsItsCapabilityAndReachesASessionUnderItsShortName) {
    // A listener that has announced no capabilities gets an error for its request, and the refusal
    // is logged once.
    TestListener& plain = listen(bob, 0);
    EXPECT_TRUE(plain.request("logoutAccount:", {account}).error);
    EXPECT_EQ(bob.log->count("VALIDATE_LISTENER"), 1);

    // The operation is the name under which the session receives the request. The account part is
    // gone from it, having served to pick the session; the cancellation gains a reason, and the
    // upload request names no account at all.
    const struct {
        std::string request;
        Array arguments;
        std::string operation;
    } cases[] = {
        {"holdBuddyUpdatesAccount:", {account}, "holdBuddyUpdates"},
        {"passwordUpdatedAccount:", {account}, "passwordUpdatedWithAccount:"},
        {"renameGroup:to:account:", {"a", "b", account}, "renameGroup:to:"},
        {"sendCommand:withProperties:toPerson:account:toChatID:identifier:style:",
         {1, {}, {}, account, {}, {}, 45},
         "sendCommand:withProperties:toPerson:toChatID:identifier:style:"},
        {"cancelVCRequestWithPerson:properties:conference:account:",
         {{}, {}, {}, account},
         "cancelVCRequestWithPerson:properties:conference:reason:"},
        {"eagerUploadCancel:", {"file:///a"}, "eagerUploadCancel:"},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(bobsApp.request(c.request, c.arguments).error) << c.request;
        // Exactly one entry means that the request reached one Quillet session and was not
        // repeated for another.
        EXPECT_EQ(bob.log->count("Recorded for Quillet: " + c.operation), 1) << c.request;
    }
    // The context of a request must not keep its listener's object alive once the request is over.
    EXPECT_TRUE(inDaemon(bob, [](IMDaemon& daemon) { return daemon.currentMessageContext.localObject.expired(); }));

    bobsApp.request("loginAccount:", {"unknown"});
    EXPECT_EQ(bob.log->count("FIND_SESSION"), 2);
    // The spare account belongs to the same service as Bob's own. A log-out that names it
    // therefore lands on the session of Bob's account, whose status message changes.
    bobsApp.request("addAccount:defaults:service:", {"spare", Dictionary(), quilletServiceName});
    bobsApp.request("logoutAccount:", {"spare"});
    EXPECT_EQ(infoOf(account).get("loginStatusMessage", ""), "it was logged out") << "any session of its service";
}

TEST_F(Requests, AccountsAreAddedRewrittenSwitchedOffAndRemovedForGood) {
    // Of these three additions only the last is announced. The first names an unknown service, and
    // the second has an ID of the form that the accounts of the signed-in user bear.
    bobsApp.request("addAccount:defaults:service:", {"spare", Dictionary{{"a", 1}}, "Unknown"});
    bobsApp.request("addAccount:defaults:service:", {"Quillet/zoe@example.com", Dictionary(), quilletServiceName});
    bobsApp.request("addAccount:defaults:service:", {"spare", Dictionary{{"a", 1}}, quilletServiceName});
    EXPECT_EQ(bobsApp.take("accountAdded:defaults:service:").size(), 1u);
    // Writing merges into the stored defaults, and a null value removes its key: {a: 1} with {a:
    // null, b: 2} leaves {b: 2}. The AutoLogin entry expected below is not from this request.
    bobsApp.request("writeAccount:defaults:", {"spare", Dictionary{{"a", {}}, {"b", 2}}});
    bobsApp.request("deactivateAccounts:", {Value(Array{account})});
    say(ann, bobsAddress, "waits");

    // The restart shows that the rewritten defaults and the switched-off state have been stored
    // and are not merely remembered by the running daemon.
    parleydOf(bob).restart();
    world.advance(5s);
    EXPECT_EQ(infoOf("spare").at("defaults"), (Dictionary{{"AutoLogin", true}, {"b", 2}}));
    // Ann's message is neither taken by the inactive account nor lost; it arrives as soon as the
    // account is activated.
    EXPECT_TRUE(textsOn(bob).empty());
    bobsApp.request("activateAccounts:", {Value(Array{account})});
    EXPECT_EQ(textsOn(bob), Texts{"waits"});

    bobsApp.request("removeAccount:", {"spare"});
    // A request about an account that no longer exists is still answered, with empty pictures and
    // properties, so that a client does not wait in vain.
    bobsApp.request("requestBuddyPicturesAndPropertiesForAccount:", {"spare"});
    EXPECT_EQ(bobsApp.take("buddyPictures:"), (std::vector<Array>{{"spare", {}, {}}}));
    EXPECT_TRUE(infoOf("spare").empty());
}

TEST_F(Requests, AStickerIsPutOnTheNthMessageFromTheEndAndFailsForWantOfItsFile) {
    for (const char* text : {"1", "2", "3"}) say(ann, bobsAddress, text);
    const Path file = bob.folder / "star.png";
    ASSERT_TRUE(replaceFile(file, asBytes("abc")));
    // The cases share one chat, so each sticker that is accepted is there for the cases after it.
    // Refused are position 0, as counting starts at one, a chat that does not exist, and a folder
    // in place of a file.
    const struct {
        Path path;
        std::string chat;
        int fromBottom;
        std::string target;  // empty: it is refused
    } cases[] = {
        {file, withAnn, 1, "3"}, {file, withAnn, 2, "2"},  {file, withAnn, 3, "3"},
        {file, withAnn, 0, ""},  {file, "unknown", 1, ""}, {bob.folder, withAnn, 1, ""},
    };
    for (const auto& c : cases) {
        // The last item is looked at only if the chat has grown. After a refusal it would still be
        // the sticker of an earlier case, whose target would be mistaken for this one's.
        const std::size_t before = itemsOn(bob).size();
        bobsApp.request("sendStickerAtPath:toChatID:forNBubbleFromTheBottom:atX:atY:scale:balloonWidth:",
                        {c.path.native(), c.chat, c.fromBottom, "1", "2", "3", "4"});
        EXPECT_EQ(itemsOn(bob).size() > before ? itemsOn(bob).back().associatedMessageGUID : "", c.target)
            << c.fromBottom;
    }
    // The last three cases add nothing, so this is the sticker of the third.
    const IMItem sticker = itemsOn(bob).back();
    EXPECT_TRUE(sticker.isSticker() && sticker.isSent());
    const IMFileTransfer transfer =
        **Chatterstore(bob.device).attachments.attachmentWithGUID(sticker.fileTransferGUIDs.at(0));
    // The transfer points into the store's own attachment folder, not to the file that the request
    // named.
    EXPECT_TRUE(transfer.path.starts_with((bob.folder / "Store/SMS/Attachments").native()));
    EXPECT_EQ(transfer.properties.get("stickerUserInfo", Dictionary()).at("IMStickerUserInfoStickerHashKey"),
              "900150983cd24fb0d6963f7d28e17f72");
}

TEST_F(Requests, ReadMarkingEndsAtTheLastGivenMessageAndBringsAClientBackIntoState) {
    for (const char* text : {"1", "2", "3"}) say(ann, bobsAddress, text);
    // Clearing first makes the returned updates those of this call alone. Other news of the same
    // call stays in heard, which the check for messagesUpdated: relies on.
    const auto mark = [&](const Array& arguments) {
        bobsApp.heard.clear();
        bobsApp.request("markReadForIDs:style:onServices:messages:clientUnreadCount:", arguments);
        return bobsApp.take("chat:updated:");
    };
    // Marking ends at the last entry of the list, not at the newest message. With 3 before 2 it
    // ends at 2, so 1 and 2 become read and 3 stays unread.
    const Array upToTwo{archive(IMItem{.guid = "3"}), archive(IMItem{.guid = "2"})};
    // A chat on another service, or one named by an address too many, matches nothing, and nobody
    // is told of a change.
    EXPECT_TRUE(mark(naming({upToTwo, 3}, visaviServiceName)).empty());
    EXPECT_TRUE(mark({Array{annsAddress, "x"}, 45, Array{quilletServiceName}, upToTwo, 3}).empty());
    // Without messages nothing is marked. A client that counts no unread messages hears nothing,
    // while one that counts 1 is told the true number, 3.
    EXPECT_TRUE(mark(naming({Array(), 0})).empty());
    EXPECT_EQ(mark(naming({Array(), 1})).at(0).at(1).as<Dictionary>()->at("unreadCount"), 3);
    EXPECT_EQ(mark(naming({upToTwo, 0})).at(0).at(1).as<Dictionary>()->at("unreadCount"), 1);
    EXPECT_EQ(bobsApp.take("messagesUpdated:").at(0).back().as<Array>()->size(), 2u);
    // The receipt goes as far as the marking did, so Ann sees her first message as read but not
    // her third.
    EXPECT_TRUE(stored(ann, "1").timeRead && !stored(ann, "3").timeRead);

    // The log is cleared so that an earlier entry cannot decide either check. Reading the message
    // leaves the tone alone; consuming its code ends it.
    bob.log->clear();
    bobsApp.request("markReadForMessageGUID:callerOrigin:", {"3", 1});
    EXPECT_FALSE(bob.log->contains("tearDownTone"));
    bobsApp.request("consumeCodeWithMessageGUID:", {"3"});
    EXPECT_TRUE(bob.log->contains("tearDownTone"));
}

TEST_F(Requests, AVoiceMessageThatIsToBeKeptIsSavedWhoeverPlaysIt) {
    // The preference belongs to the text app, yet it must also hold when another listener, here
    // one without capabilities, plays the message.
    bob.setPreference(kCHBTextAppBundleIdentifier, "AutomaticallySaveAudioMessages", true);
    app(ann).request(sendRequest, sendArguments(ann, bobsAddress, {.text = "voice", .flags = messageFlag::audio}));
    listen(bob, 0).request("markPlayedForMessageGUID:", {"voice"});
    EXPECT_EQ(stored(bob, "voice").expireState, IMItem::savedExpireState);

    // The item sent along has nothing but its GUID. The stored message must be looked up and
    // marked, not overwritten, or its text would be lost.
    bobsApp.request("markPlayedExpressiveSendForIDs:style:onServices:message:",
                    naming({archive(IMItem{.guid = "voice"})}));
    const IMItem marked = stored(bob, "voice");
    EXPECT_TRUE(marked.timeExpressiveSendPlayed && marked.timePlayed && marked.text == "voice");
}

TEST_F(Requests, StoredItemsAreAttachedOnceNeverSentAndToldWhenTheyChange) {
    say(ann, bobsAddress, "hello");
    const IMItem note{.guid = "note", .text = "note", .flags = messageFlag::fromMe};
    // Storing the note a second time is told again but does not attach it twice: the chat ends
    // with two items, the greeting and the note. The unknown chat takes nothing and causes no
    // news.
    for (const char* chat : {withAnn, withAnn, "unknown"})
        bobsApp.request("storeItem:inChatGUID:", {archive(note), chat});
    EXPECT_EQ(bobsApp.take("messagesUpdated:").size(), 2u);
    EXPECT_EQ(Chatterstore(bob.device).messages.messagesIn(chatOn(bob, withAnn).conversation(), {}, 9)->size(), 2u);

    bobsApp.request("markMessageAsCorrupt:setCorrupt:", {"hello", true});
    IMItem changed = stored(bob, "hello");
    EXPECT_TRUE(changed.isCorrupt());
    changed.text = "edited";
    // A client may add the downgraded flag, but it can neither claim the message as Bob's own nor
    // drop the finished and corrupt flags by leaving them out.
    changed.flags = messageFlag::downgraded | messageFlag::fromMe;
    // The second of two equal updates changes nothing, so it is not told.
    for (int times = 0; times < 2; ++times) bobsApp.request("updateMessage:", {archive(changed)});
    EXPECT_EQ(bobsApp.take("messageUpdated:").size(), 1u);
    EXPECT_EQ(stored(bob, "hello").flags, messageFlag::finished | messageFlag::corrupt | messageFlag::downgraded);

    // Carl has no account yet, so this message fails. Once he has a phone, the update below clears
    // the error and the message goes out with its stored text, though the update carries only a
    // GUID.
    say(bob, "carl@example.com", "too early");
    TestDevice& carl = addPhone("Carl", "carl@example.com");
    bobsApp.request("updateMessage:", {archive(IMItem{.guid = "too early"})});
    EXPECT_EQ(textsOn(carl), Texts{"too early"}) << "without its error it is unsent";
    // A restart sends what waits. The note, though it is from Bob himself, must not be taken for a
    // waiting message and reach Ann.
    parleydOf(bob).restart();
    world.advance(5s);
    EXPECT_EQ(textsOn(ann), Texts{"hello"});
}

TEST_F(Requests, ChatsAreChangedAndLoaded) {
    say(ann, bobsAddress, "hello");
    // The cases build on each other: the property a stays in place while the chat is silenced, and
    // ending the silence keeps the key ChatUnmuteTime with a null value.
    const struct {
        std::string request;
        Value argument;
        std::string told;  // empty: nothing is
        Value toldValue;
    } cases[] = {
        {"chat:updateProperties:", Dictionary(), "", {}},
        {"chat:updateProperties:", Dictionary{{"a", 1}}, "chat:propertiesUpdated:", Dictionary{{"a", 1}}},
        {"silenceChat:untilDate:", Date{5}, "chat:propertiesUpdated:", Dictionary{{"a", 1}, {"ChatUnmuteTime", 5.0}}},
        {"silenceChat:untilDate:", {}, "chat:propertiesUpdated:", Dictionary{{"a", 1}, {"ChatUnmuteTime", {}}}},
        {"chat:updateLastAddressHandle:", "+1", "chat:lastAddressedHandleUpdated:", "+1"},
        {"chat:updateLastAddressedSIMID:", "sim", "chat:lastAddressedSIMIDUpdated:", "sim"},
        {"chat:updateDisplayName:", "Annie", "chat:displayNameUpdated:", "Annie"},
        {"chat:updateIsFiltered:", true, "", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.request);
        bobsApp.heard.clear();
        // The request goes to an unknown chat first. Since the whole of what was heard is
        // compared, any news about that chat would fail the case.
        for (const char* chat : {"unknown", withAnn}) bobsApp.request(c.request, {chat, c.argument});
        decltype(bobsApp.heard) expected;
        if (!c.told.empty()) expected.push_back({c.told, {withAnn, c.toldValue}});
        EXPECT_EQ(bobsApp.heard, expected);
    }

    TestListener& other = listen(bob, kCHBListenerCapChats);
    // The identifier is written in another case than Ann's address and still finds her chat. The
    // loaded copy also shows the filter mark, which was stored without being told.
    bobsApp.request("loadChatWithChatIdentifier:", {"ANN@example.com"});
    const Array loaded = *bobsApp.take("chatLoadedWithChatIdentifier:chats:").at(0).at(1).as<Array>();
    const IMDChat chat = IMDChat::fromDictionary(*loaded.at(0).as<Dictionary>());
    EXPECT_TRUE(chat.isFiltered && chat.displayName == "Annie" && chat.lastAddressedSIMID == "sim");
    // Only one of the two requests is answered, and only the listener that asked gets the answer.
    // The last messages further down are told to the other listener too.
    for (const char* chatID : {"ALL", "some"}) bobsApp.request("loadChatsWithChatID:", {chatID});
    EXPECT_EQ(bobsApp.take("loadedChats:"), std::vector<Array>{Array{Value(loaded)}});
    EXPECT_TRUE(other.take("loadedChats:").empty());
    bobsApp.request("requestLastMessagesForChats");
    EXPECT_EQ(other.take("lastMessageForAllChats:").at(0).at(0),
              (Dictionary{{withAnn, archive(stored(bob, "hello"))}}));
}

}  // namespace
