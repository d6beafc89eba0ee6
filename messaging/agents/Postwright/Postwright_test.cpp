/*
 * Runs the agent's own entry point in a simulated world and checks its replies to a client. A test
 * stores messages with add, asks with ask or routeOf, and compares the whole reply with one built
 * by reply or routed, so an extra key fails it as much as a missing one. The agent and the test
 * share one phone's store, preferences, facts and log. The cases of a table run in one fixture, so
 * what one leaves behind can reach the next.
 */
#include "messaging/agents/Postwright/Postwright.h"

#include <gmock/gmock.h>

#include "platform/chatter/store/Chatterstore.h"
#include "platform/chatterbase/DaemonFacts.h"
#include "platform/chatterbase/MessageSettings.h"
#include "platform/chatterbase/Names.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/kondu/Connection.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

using Texts = std::vector<std::string>;

// A message to store and what surrounds it. The age is in seconds before the present; a negative
// one leaves item.time untouched, which gives a message without a time. The defaults make a
// message that may go as SMS, so a case names just what departs from that.
struct Stored {
    IMItem item;
    double age = 0;
    Texts participants{"+14155550102"};
    Texts attachmentTypes;
    Dictionary chatProperties;
};

struct Postwright : testing::Test {
    Postwright() {
        phone.setFact(facts::simStatus, "ready");
        phone.setFact(facts::phoneNumber, "+14155550101");
    }

    Result<Dictionary> askAs(TestProgram& asker, const Dictionary& request) {
        return asker.run([&] {
            return kondu::Connection::toService(postwrightServiceName, Program::current().mainQueue)
                ->sendAndWait(request, 10s);
        });
    }
    Dictionary ask(const Dictionary& request) { return *askAs(client, request); }

    MessageTime ago(double seconds) const { return nanoseconds(world.engine.wallTime().plusSeconds(-seconds)); }

    // The user's, on Quillet, in a chat of its own. Answers its GUID.
    std::string add(Stored stored) {
        IMItem& item = stored.item;
        item.guid = "m" + std::to_string(++count);
        if (item.service.empty()) item.service = quilletServiceName;
        // A set expiryReferenceTime makes this a received message, since computeExpireState counts
        // from that field just when the message is not the user's.
        if (!item.expiryReferenceTime) item.flags |= messageFlag::fromMe;
        if (stored.age >= 0) item.time = ago(stored.age);
        // Messages and attachments draw on one count: m1 with two images gets a2 and a3, and the
        // next message is m4.
        for (const std::string& type : stored.attachmentTypes) {
            item.fileTransferGUIDs.push_back("a" + std::to_string(++count));
            *store.attachments.storeAttachment({.guid = item.fileTransferGUIDs.back(),
                                                .typeIdentifier = type,
                                                .mimeType = type == "image.jpeg" ? "image/jpeg" : "other/other",
                                                .isSticker = type == "sticker"});
        }
        // A chat for each message keeps the participants and properties of one case away from the
        // others.
        IMDChat chat{.guid = "chat of " + item.guid,
                     .serviceName = quilletServiceName,
                     .properties = stored.chatProperties,
                     .participants = stored.participants};
        return store.messages.addNewItem(item, chat)->guid;
    }

    // add names its chats "chat of m1" and so on, so "gone" matches none of them, and a route in
    // the reply shows that the message was enough to find its chat.
    Dictionary routeOf(const std::string& guid, Value error) {
        return ask({{"command", "route"}, {"GUID", guid}, {"chatGUID", "gone"}, {"error", error}});
    }
    // Without an entry the key goes unused, and an interval of 0 is left out, so a call with
    // neither gives an empty dictionary.
    static Dictionary reply(const char* key, const std::string& guid, const auto& entry, std::int64_t interval = 0) {
        Dictionary all;
        if (entry) all[key] = Dictionary{{guid, recordFields::encode(*entry)}};
        if (interval) all[RelaymoorCallbackIntervalKey] = interval;
        return all;
    }
    static Dictionary routed(const std::string& guid, std::int32_t flags = 0x80000, bool updates = true) {
        return reply(RelaymoorRoutingDictionaryKey, guid, std::optional(RouteEntry{"SMS", flags, updates}));
    }
    std::optional<std::int64_t> watermark(const char* domain, const char* key) {
        return Defaults(domain, phone.device).integer(key);
    }

    // The order matters, as members are built from the top down: the phone comes from world, and
    // the programs and the store from the phone.
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& agent = phone.install(builtManifest(postwrightServiceName), postwrightMain);
    TestProgram& client = phone.client({.identifier = "client", .entitlements = {{relaymoorEntitlement, true}}});
    Chatterstore store{phone.device};
    int count = 0;
};

TEST_F(Postwright, TheErrorDecidesFlagsAndMarkers) {
    const std::string guid = add({});
    EXPECT_EQ(routeOf(guid, 22), routed(guid, 0, true));
    for (const int error : {6, 11}) EXPECT_EQ(routeOf(guid, error), routed(guid, 0x80000, false));
    for (const int error : {5, 12}) EXPECT_EQ(routeOf(guid, error), routed(guid));
    // Zero, null and values of another type ask about all pending messages instead. The one stored
    // is 0 seconds old and falls due at 300, so the reply holds that interval alone.
    for (const Value& asksForAll : {Value(0), Value(), Value("22"), Value(22.0), Value(true)})
        EXPECT_EQ(routeOf(guid, asksForAll), (Dictionary{{RelaymoorCallbackIntervalKey, std::int64_t{300}}}));
    // The low 32 bits of this number are zero. Cut down to them it would ask for all and bring an
    // interval of 300, so the empty reply shows that it is not.
    EXPECT_EQ(routeOf(guid, std::int64_t{1} << 32), Dictionary());
    EXPECT_EQ(routeOf("unknown", 22), Dictionary());

    phone.setPreference(quilletPreferencesDomain, smsFallbackEnabledKey, false);
    EXPECT_EQ(routeOf(guid, 22), Dictionary());
    EXPECT_EQ(routeOf(guid, 0), Dictionary());
    phone.setPreference(quilletPreferencesDomain, smsFallbackEnabledKey, true);
    phone.setFact(facts::phoneNumber, "");
    EXPECT_EQ(routeOf(guid, 22), Dictionary());
    EXPECT_EQ(routeOf(guid, 0), Dictionary());
}

TEST_F(Postwright, WhatMayGoAsSMSOrMMS) {
    const auto with = [](Texts types) { return Stored{.attachmentTypes = std::move(types)}; };
    const auto images = [&](std::size_t number) { return with(Texts(number, "image.jpeg")); };
    // A case without a refusal must be routed; the others must get an empty reply and log the
    // given words. The carrier sets the limits: a maximumSlideCount of 2 refuses three images
    // while -1 lets them pass, and 300 << 10 bytes have room for two images, 100 << 10 for one.
    const struct {
        Stored message;
        Dictionary carrier;
        const char* refusal = nullptr;
    } cases[] = {
        {{.participants = {"+14155550102", "+14155550103"}}, {}, "incorrect number of recipients (2)"},
        {{.participants = {"14155550102@example.com"}}, {}, "not to a phone number"},
        {{{.service = "SMS"}}, {}, "Chose route:(null)"},
        {{{.itemType = IMItem::Type::leaving}}, {}, "from a non message item"},
        {{{.flags = messageFlag::audio}}, {}, "Quillet only"},
        {{{.quilletOnlyMarker = 7}}, {}, "Quillet only"},
        {{{.balloonPluginIdentifier = "game"}}, {}, "Quillet only"},
        {with({"sticker"}), {}, "Quillet only"},
        {{{.balloonPluginIdentifier = "IMBalloonPluginIdentifierRichLinks"}}},
        {{}, {{"enabled", false}}},
        {{{.subject = "Lunch"}}, {{"enabled", false}}, "needs MMS"},
        {images(3), {{"maximumSlideCount", 2}}, "too many attachments (3)"},
        {images(3), {{"maximumSlideCount", -1}}},
        {with({"document.pdf"}), {}, "Type (document.pdf) is not sendable"},
        {with({"text.vcard", "image.png"})},
        {with({"audio.m4a"})},
        {with({"base.video", "image.png"}), {}, "(video:1  audio:0  total:2)"},
        {with({"audio.m4a", "text.vcard"}), {}, "(video:0  audio:1  total:2)"},
        {images(1), {{"restrictedModeEnabled", true}}},
        {with({"image.heic"}), {{"restrictedModeEnabled", true}}, "does not pass MMS restrictions"},
        {images(3), {{"maximumMessageByteCount", 300 << 10}}, "(total:3  max:2)"},
        {images(2), {{"maximumMessageByteCount", 100 << 10}}, "(total:2  max:1)"},
        {images(17), {{"maximumMessageByteCount", 1'832'421}, {"maximumSlideCount", 20}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE("case " + std::to_string(&c - cases));
        phone.setFact(facts::carrier, c.carrier);
        const std::string guid = add(c.message);
        // The log runs on through the cases, and four of them expect "Quillet only", so what
        // counts is that the number grows by one.
        const int before = c.refusal ? phone.log->count(c.refusal) : 0;
        EXPECT_EQ(routeOf(guid, 1), c.refusal ? Dictionary() : routed(guid));
        if (c.refusal) {
            EXPECT_EQ(phone.log->count(c.refusal), before + 1);
        }
    }
}

// By default a message is due from 300 seconds on and has lost its chance at 600. At 299.6 the
// remaining 0.4 is rounded up to an interval of 1. The shorter wait of 25 needs both chat
// properties, as the count alone leaves it at 300.
TEST_F(Postwright, WhenAnUndeliveredMessageIsDue) {
    const Dictionary marked{{kCHBChatPropertyLastDowngradedMessageTime, Date{1}},
                            {kCHBChatPropertyAutoDowngradedMessageCount, 1}};
    // Marks in the due column that no real wait can equal: -1 expects the route at once, 0 neither
    // a route nor an interval. A positive number is the expected interval.
    constexpr std::int64_t now = -1, never = 0;
    const struct {
        Stored message;
        std::int64_t due;
        Dictionary bag;
        Value chosen;
    } cases[] = {
        {{.age = 299.6}, 1},
        {{.age = 300}, now},
        {{.age = 599}, now},
        {{.age = 600}, never},
        {{.age = -1}, never},
        {{{.senderLogin = "p:+14155550101"}, 300}, now},
        {{{.senderLogin = "ann@example.com"}, 300}, never},
        {{{.error = SendError::other}, 300}, never},
        {{{.timeDelivered = 1}, 300}, never},
        {{.age = 300, .participants = {"bob@example.com"}}, never},
        {{.chatProperties = marked}, 25},
        {{.chatProperties = {{kCHBChatPropertyAutoDowngradedMessageCount, 1}}}, 300},
        {{.chatProperties = marked}, 20, {{"sms-fallback-timeout-shortened", 10}}},
        {{}, 300, {{"sms-fallback-timeout-lower", "soon"}}},
        {{.age = 30}, never, {{"sms-fallback-timeout-upper", 1}}},
        {{}, now, {}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE("case " + std::to_string(&c - cases));
        // Both are written in every case, even if empty or null, so that no case runs with the
        // settings of the one before.
        phone.setFact(facts::serverBags, Dictionary{{"1", c.bag}});
        phone.setPreference(messagingDaemonIdentifier, "DowngradeSeconds", c.chosen);
        const std::string guid = add(c.message);
        // The message is deleted after the check because a request without a GUID looks through
        // the store, where it would turn up in the next case's reply.
        EXPECT_EQ(ask({{"command", "route"}}),
                  c.due == now ? routed(guid) : reply("", guid, std::optional<RouteEntry>(), c.due));
        *store.messages.deleteMessageGUIDs({guid});
    }
}

// Rows 1 to 4 are 700, 310, 205 and 260 seconds old. Row 2 is due, row 3 has 95 seconds left and
// row 4 has 40, so the interval is 40. The watermark stops at row 1, which is past its chance; the
// later rows must be found again, as the second round checks.
TEST_F(Postwright, PendingRoutesNameTheEarliestNextAndSkipWhatIsPastItsChance) {
    add({.age = 700, .participants = {"bob@example.com"}});
    Dictionary expected = routed(add({.age = 310}));
    add({.age = 205});
    add({.age = 260});
    expected[RelaymoorCallbackIntervalKey] = std::int64_t{40};
    for (int round = 0; round < 2; ++round) EXPECT_EQ(ask({{"command", "route"}}), expected);
    EXPECT_EQ(watermark("com.velmar.messaging.downgrade.sms", "downgradeWatermark"), 1);
    EXPECT_TRUE(phone.log->contains("Found 3 potential"));
}

// State 1 at 130 seconds moves to 2, with 180 - 130 = 50 left; at 181 the entry is final, while
// state 3 gets no answer. The last message is a received one: its own time is 5000 seconds back,
// but it counts from 10 seconds ago, which leaves 120 - 10 = 110.
TEST_F(Postwright, ExpiryAndWatchdogOfOneMessage) {
    const struct {
        Stored message;
        std::optional<ExpireEntry> entry;
        std::int64_t interval;
    } expiries[] = {
        {{{.expireState = 1}, 100}, {}, 20}, {{{.expireState = 1}, 130}, ExpireEntry{2, false}, 50},
        {{{.expireState = 2}, 130}, {}, 50}, {{{.expireState = 2}, 181}, ExpireEntry{2, true}, 0},
        {{{.expireState = 3}, 181}, {}, 0},  {{{.expireState = 1, .expiryReferenceTime = ago(10)}, 5000}, {}, 110},
    };
    for (const auto& c : expiries) {
        const std::string guid = add(c.message);
        EXPECT_EQ(ask({{"command", "expire"}, {"GUID", guid}}),
                  reply(RelaymoorExpireStateDictionaryKey, guid, c.entry, c.interval));
    }
    // A duration of 0 or null falls back to 900 seconds: 899.5 leaves half a second, rounded up to
    // 1, and 900.5 fails the message. The age of -1 stores no time, so there is nothing to
    // measure.
    const struct {
        double age;
        Value duration;
        std::optional<WatchdogEntry> entry;
        std::int64_t interval;
    } watches[] = {
        {899.5, 0, {}, 1}, {900.5, {}, WatchdogEntry{true}, 0}, {-1, {}, {}, 0}, {11, 10, WatchdogEntry{true}, 0}};
    for (const auto& c : watches) {
        phone.setPreference(quilletPreferencesDomain, "MessageWatchdogDuration", c.duration);
        const std::string guid = add({.age = c.age});
        EXPECT_EQ(ask({{"command", "watchdog"}, {"GUID", guid}}),
                  reply(RelaymoorWatchdogDictionaryKey, guid, c.entry, c.interval));
    }
    EXPECT_EQ(ask({{"command", "expire"}, {"GUID", "unknown"}}), Dictionary());
}

// Row order is not time order here: row 1 is 0 seconds old and row 2 is 1000. Judging row 2 takes
// both watermarks to 2, yet row 1 must still be found when its own time has come, 901 seconds
// later.
TEST_F(Postwright, AWatermarkHidesNoOlderRowThatBecomesDueLater) {
    phone.setPreference("com.velmar.messaging.watchdog", "watchdogWatermark", 5000);
    const std::string older = add({{.expireState = 1}, 0}), newer = add({{.expireState = 1}, 1000});
    const auto judged = [&](const char* command, const char* key) {
        return ask({{"command", command}}).get(key, Dictionary());
    };
    EXPECT_EQ(judged("watchdog", RelaymoorWatchdogDictionaryKey).size(), 1u);
    EXPECT_TRUE(phone.log->contains("Watchdog watermark (5000) was greater than sequence number (2) - resetting"));
    EXPECT_TRUE(judged("expire", RelaymoorExpireStateDictionaryKey).contains(newer));
    EXPECT_EQ(watermark("com.velmar.messaging.watchdog", "watchdogWatermark"), 2);
    EXPECT_EQ(watermark("com.velmar.messaging.expire", "expireWatermark_v2"), 2);

    world.advance(901s);
    EXPECT_TRUE(judged("watchdog", RelaymoorWatchdogDictionaryKey).contains(older));
    EXPECT_TRUE(judged("expire", RelaymoorExpireStateDictionaryKey).contains(older));
}

TEST_F(Postwright, ServesOnlyTheEntitledAndEndsAtTheFirstIdleCheck) {
    EXPECT_FALSE(askAs(phone.client({.identifier = "stranger"}), {{"command", "route"}}));
    EXPECT_EQ(ask({{"command", "Route"}, {"text", "a secret"}}), Dictionary());
    EXPECT_FALSE(phone.log->contains("a secret"));
    // The request at 20 seconds does not put off the end: the agent still runs at 29 seconds and
    // is gone at 31.
    world.advance(20s);
    EXPECT_EQ(ask({}), Dictionary());
    EXPECT_EQ(phone.log->count("Unknown command"), 2);
    world.advance(9s);
    EXPECT_TRUE(agent.running());
    world.advance(2s);
    EXPECT_EQ(agent.exitStatuses(), std::vector{0});
    EXPECT_TRUE(phone.log->contains("Denying kondu connection"));
}

}  // namespace
