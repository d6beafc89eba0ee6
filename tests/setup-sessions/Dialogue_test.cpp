#include "platform/apps/AppInstalls.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tests/setup-sessions/SessionWorld.h"
#include "vuvidir/SFService.h"
#include "vuvidir/SFVexaWordTiming.h"
#include "vuvidir/setup/SetupFacts.h"

namespace {

using setup::Kind;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using Texts = std::vector<std::string>;
using Verb = setup::Request::Verb;
using Speaker = SFDeviceSetupR417Session;
using TVBox = SFDeviceSetupTelvaneSession;
using NewPhone = SFDeviceSetupSessionQuolm;

const std::string speakerEnd = "200 210 220 234 250 500 510 530 540 550 560 96";
const std::string backupAndSync = "300 300 300 300 300 310 310 310 310 310";

struct SetupSessions : testing::Test, SessionWorld {
    std::vector<SFHome> homes() {
        return phone.app.run([] { return SFHomes(); });
    }
    void setHomes(std::string_view text) { phone.device.setFact(facts::homes, *json::read(text)); }
    std::string allHeard(SetupApp& app) {
        world.advance(40s);
        return app.takeHeard();
    }
    void tryCode(SetupApp& app, const std::string& code) {
        app.heard.clear();
        app.run<SFDeviceSetupSession>([&](auto& session) { session.pairSetupTryPIN(code); });
        world.advance(100ms);
    }
};

TEST_F(SetupSessions, EachKindGoesItsWayAndTheThingHasTheSettings) {
    struct Case {
        Arguments thing;
        Kind kind;
        std::uint32_t codeFlags;
        std::string heard, room;
    };
    const Case cases[] = {
        {{"tv-box"}, Kind::tvBox, 0, "35 60 code 70 80 90 home room 200 210 220 234 96 20", "Basement"},
        {{"home-audio"}, Kind::homeAudio, 0, "35 60 code 70 home room 200 210 220 230 20", "Basement"},
        {{"speaker"},
         Kind::speaker,
         0x400,
         "40 50 60 code 70 124 home room personal terms share " + speakerEnd,
         "Basement"},
        {{"new-phone"}, Kind::phone, 0x100, "60 code 70 240 99 97 " + backupAndSync + " 20"},
        {{"new-phone", "--no-scan", "--migrate"}, Kind::phone, 0, "60 code 70 240 99 97 410 " + backupAndSync + " 20"},
    };
    for (Case c : cases) {
        SCOPED_TRACE(c.heard);
        c.thing.insert(c.thing.end(), {"--name", "Thing " + std::to_string(c.heard.size())});
        TalkingThing& thing = bring(c.thing);
        SetupApp& app = setUp(thing, c.kind);
        EXPECT_EQ(allHeard(app), c.heard);
        EXPECT_EQ(app.error, Error());
        EXPECT_EQ(app.codeFlags, c.codeFlags);

        const Dictionary saved = savedBy(thing);
        EXPECT_EQ(
            (Texts{saved.get("account", ""), saved.get("network", ""), saved.get("key", ""), saved.get("room", "")}),
            (Texts{kim, "Cabin", cabinKey, c.room}));
        EXPECT_EQ(status(folder.path() / thing.identifier.text()).permissions(), std::filesystem::perms(0600));
        EXPECT_THAT(thing.said(),
                    testing::AllOf(HasSubstr("network \"Cabin\", account kim@"), Not(HasSubstr(cabinKey))));
        EXPECT_FALSE(advertisesNeed(thing));

        SetupApp& again = setUp(thing, c.kind);
        allHeard(again);
        EXPECT_EQ(again.error.code, kSFStatusWrongState) << "it is set up";
        thing.kill();
    }
    ASSERT_EQ(homes().at(0).rooms.size(), 1u);
    EXPECT_EQ(homes().at(0).speakersIn("Basement").size(), 1u) << "only the speaker is one";
}

TEST_F(SetupSessions, WrongCodesPromptAgainAndAreThrottled) {
    TalkingThing& box = bring({"tv-box"});
    SetupApp& app = setUp(box, Kind::tvBox, {"code"});
    ASSERT_TRUE(waitUntilHeard(app, "code"));
    world.advance(2min);
    EXPECT_EQ(app.takeHeard(), "35 60 code") << "a prompt waits without limit";

    for (const auto& [code, flags, seconds] :
         {std::tuple{"wrong", 0x10000u, -1}, {"", 0x10000u, -1}, {"WRONG", 0x30000u, 10}}) {
        tryCode(app, code);
        EXPECT_EQ(std::tuple(app.takeHeard(), app.codeFlags, app.throttleSeconds), std::tuple("code", flags, seconds));
    }
    world.advance(4s);
    tryCode(app, codeOf(box));
    EXPECT_EQ(app.takeHeard(), "") << "a code waits until it is judged";
    EXPECT_TRUE(advertisesNeed(box));

    world.advance(6s);
    EXPECT_THAT(allHeard(app), EndsWith("96 20"));
}

TEST_F(SetupSessions, AFailureEndsItOnceAndTheThingKeepsNothing) {
    struct Case {
        Arguments thing;
        Kind kind;
        std::string lastHeard;
        std::int64_t status;
    };
    const Case cases[] = {
        {{"tv-box", "--fail", "301021", "--at", "200"}, Kind::tvBox, "room 200 30", 301021},
        {{"tv-box", "--fail", "-6700"}, Kind::tvBox, "234 30", -6700},
        {{"home-audio", "--fail", "301015", "--at", "35"}, Kind::homeAudio, "35 30", 301015},
        {{"speaker", "--fail", "301024", "--at", "250"}, Kind::speaker, "234 30", 301024},
        {{"new-phone", "--fail", "-6700", "--at", "310"}, Kind::phone, "300 20", -6700},
        {{"speaker"}, Kind::tvBox, "35 30", kSFStatusUnsupported},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.thing));
        TalkingThing& thing = bring(c.thing);
        SetupApp& app = setUp(thing, c.kind);
        EXPECT_THAT(allHeard(app), EndsWith(c.lastHeard));
        EXPECT_EQ(app.error.code, c.status);
        EXPECT_EQ(savedBy(thing), Dictionary());
        EXPECT_TRUE(advertisesNeed(thing));
        thing.kill();
    }
    EXPECT_EQ(homes().at(0).rooms.size(), 0u);
}

TEST_F(SetupSessions, AThingThatCannotSaveDoesNotConfirm) {
    TalkingThing& box = bring({"tv-box"});
    create_directory(folder.path() / box.identifier.text());
    EXPECT_THAT(allHeard(setUp(box, Kind::tvBox)), EndsWith("234 30"));
    EXPECT_THAT(box.said(), HasSubstr("is not set up"));
}

TEST_F(SetupSessions, WhatThePhoneLacksFailsItBeforeTheCode) {
    TalkingThing &box = bring({"tv-box"}), &speaker = bring({"speaker", "--name", "Speaker"});
    phone.device.setFact(facts::accountName, "");
    SetupApp& withoutAccount = setUp(speaker, Kind::speaker);
    EXPECT_EQ(allHeard(withoutAccount), "40 50 30");
    EXPECT_EQ(withoutAccount.error.code, 301005);
    withoutAccount.run([](Speaker& session) { EXPECT_EQ(session.preAuthResponse().size(), 3u); });

    phone.device.setFact(facts::wifiNetwork, "");
    SetupApp& withoutNetwork = setUp(box, Kind::tvBox);
    EXPECT_EQ(allHeard(withoutNetwork), "30");
    EXPECT_EQ(withoutNetwork.error.code, 301000);

    phone.device.setFact(facts::wifiNetwork, "Open Air");
    EXPECT_THAT(allHeard(setUp(box, Kind::tvBox)), EndsWith("96 20"));
    EXPECT_THAT(box.said(), HasSubstr("network \"Open Air\", no account."));
    EXPECT_EQ(savedBy(box).get("key", "?"), "");
}

TEST_F(SetupSessions, AThingTakesOneSessionAtATimeAndNeedsSetupAgainWhenThatEnds) {
    TalkingThing& box = bring({"tv-box"});
    AgentDevice& other = addPhone("Other", "lee@example.com");
    moveThing(box, other, 0.3);
    const std::pair<const char*, std::function<void(SetupApp&)>> ends[] = {
        {"", [](SetupApp& app) { app.run<TVBox>([](TVBox& session) { session.invalidate(); }); }},
        {"", [](SetupApp& app) { app.program.kill(); }},
        {"30", [&](SetupApp&) { moveThing(box, phone, 100), world.advance(15s), moveThing(box, phone, 0.3); }},
    };
    for (const auto& [heard, end] : ends) {
        SetupApp& first = setUp(box, Kind::tvBox, {"room"});
        ASSERT_TRUE(waitUntilHeard(first, "room"));
        first.heard.clear();
        EXPECT_FALSE(advertisesNeed(box));
        SetupApp& second = setUp(box, Kind::tvBox, {}, &other);
        EXPECT_EQ(allHeard(second), "35 30");
        EXPECT_EQ(second.error.code, kSFStatusInUse);

        end(first);
        EXPECT_EQ(allHeard(first), heard);
        EXPECT_TRUE(advertisesNeed(box));
        EXPECT_EQ(savedBy(box), Dictionary());
    }
    EXPECT_THAT(allHeard(setUp(box, Kind::tvBox, {}, &other)), EndsWith("96 20"));
    EXPECT_EQ(savedBy(box).get("account", ""), "lee@example.com");
}

TEST_F(SetupSessions, WhoHasNotProvenTheCodeHoldsNobodyUp) {
    TalkingThing& speaker = bring({"speaker", "--code", "spoken"});
    AgentDevice& stranger = addPhone("Stranger", "lee@example.com");
    moveThing(speaker, stranger, 0.3);
    const auto begin = [&](AgentDevice& from) -> SetupApp& {
        SetupApp& app = setUp(speaker, Kind::speaker, {"code"}, &from);
        EXPECT_TRUE(waitUntilHeard(app, "code"));
        return app;
    };
    begin(stranger);
    SetupApp& app = begin(phone);
    begin(stranger);
    app.run([](Speaker& session) { session.speakPasscodeWithLanguageCode("en", {}); });
    world.advance(1s);
    begin(stranger);
    tryCode(app, codeOf(speaker));
    ASSERT_TRUE(waitUntilHeard(app, "70")) << app.error.description();

    EXPECT_EQ(allHeard(setUp(speaker, Kind::speaker, {}, &stranger)), "40 50 60 30") << "now it is taken";
    EXPECT_THAT(allHeard(app), EndsWith(speakerEnd));
    EXPECT_EQ(savedBy(speaker).get("account", ""), kim);
}

TEST_F(SetupSessions, NothingRunsAfterInvalidateNotEvenWhatIsQueued) {
    TalkingThing& box = bring({"tv-box"});
    SetupApp& answered = setUp(box, Kind::tvBox, {"home"});
    ASSERT_TRUE(waitUntilHeard(answered, "home"));
    answered.heard.clear();
    answered.run<TVBox>([](TVBox& session) {
        session.dwelloraSelectHome(SFHomes().at(0));
        session.invalidate();
    });
    EXPECT_EQ(allHeard(answered), "");

    for (const std::uint32_t last : {60, 70, 234, 96}) {
        SetupApp& app = setUp(box, Kind::tvBox);
        app.run<TVBox>([&](TVBox& session) {
            session.progressHandler = [&, note = session.progressHandler](std::uint32_t event, const auto& info) {
                note(event, info);
                if (event == last) app.session->reset();
            };
        });
        EXPECT_THAT(allHeard(app), EndsWith(std::to_string(last)));
    }
}

// The peer is a device with a service that takes the session and then says nothing, or answers all and has no code.
TEST_F(SetupSessions, APeerThatProvesNothingLearnsNothing) {
    TestDevice& stranger = addConveyd("Stranger");
    setDistance(phone.device, stranger, 0.3);
    TalkingThing asThing{{appOn(stranger), bluetoothIDOf(stranger)}};
    bool answers = false;
    std::string requests;
    asThing.program.run([&] {
        SFService& service = *asThing.program.keep(std::make_unique<SFService>());
        service.identifier = setup::setupService;
        service.receivedRequestHandler = [&](const auto&, const auto&, const Dictionary& request, auto respond) {
            requests += json::write(request);
            if (answers) respond(0, {}, {});
        };
        service.activateWithCompletion({});
    });
    SetupApp& unanswered = setUp(asThing, Kind::tvBox);
    world.advance(29s);
    EXPECT_EQ(unanswered.takeHeard(), "35");
    world.advance(2s);
    EXPECT_EQ(unanswered.takeHeard(), "30");
    EXPECT_EQ(unanswered.error.code, kSFStatusTimeout);

    answers = true;
    EXPECT_EQ(allHeard(setUp(asThing, Kind::speaker)), "40 50 60 30");
    EXPECT_THAT(requests,
                Not(testing::AnyOf(HasSubstr("kim"), HasSubstr("Cabin"), HasSubstr("Home"), HasSubstr("en-"))));
}

TEST_F(SetupSessions, AThingTakesNothingWithoutItsCode) {
    TalkingThing& box = bring({"tv-box"});
    const auto request = [](Verb verb, std::uint32_t event = 0) {
        return recordFields::encode(setup::Request{verb, Kind::tvBox, event, {}, setup::Settings{.network = "Mine"}});
    };
    for (const Dictionary& refused : {request(Verb::finish), request(Verb::step, 70), request(Verb::filePiece)})
        EXPECT_THAT(sendRaw(phone.device, box.identifier, setup::setupService, {request(Verb::step, 35), refused}),
                    testing::ElementsAre(0, kSFStatusNotProven));
    EXPECT_EQ(savedBy(box), Dictionary());
    EXPECT_TRUE(advertisesNeed(box));
}

TEST_F(SetupSessions, HomesAndRoomsAreOfferedAndOnlyWhatWasOfferedIsTaken) {
    setHomes(R"([{"name": "Inn", "owner": "lee@example.com"}, {}, 7,
                 {"name": "Cabin", "owner": "kim@example.com", "rooms": [{"name": "Porch"}, {"name": "Kitchen"}]}])");
    TalkingThing& box = bring({"tv-box"});
    SetupApp& foreign = setUp(box, Kind::tvBox);
    EXPECT_THAT(allHeard(foreign), EndsWith("home 30"));
    EXPECT_EQ(foreign.error.code, 301018);
    EXPECT_EQ(foreign.error.userInfo,
              (Dictionary{{SFErrorKeyHomeName, "Inn"}, {SFErrorKeyHomeOwnerAccount, "lee@example.com"}}));

    SetupApp& app = setUp(box, Kind::tvBox, {"home", "room"});
    ASSERT_TRUE(waitUntilHeard(app, "home"));
    EXPECT_EQ(std::pair(app.offered, app.offeredIndex), std::pair(Texts{"Inn", "Cabin"}, 1l));
    app.heard.clear();
    const auto after = [&](const std::function<void(TVBox&)>& answer) {
        app.run<TVBox>(answer);
        return allHeard(app);
    };
    EXPECT_EQ(after([](TVBox& box) { box.dwelloraSelectRoom("Kitchen"), box.dwelloraSelectHome({"Castle"}); }), "");
    EXPECT_EQ(after([](TVBox& box) { box.dwelloraSelectHome(SFHomes()[1]), box.dwelloraSelectHome(SFHomes()[0]); }),
              "room");
    EXPECT_EQ(std::tuple(app.offered.at(0), app.offered.size(), app.offeredIndex), std::tuple("Porch", 14u, 2));
    EXPECT_EQ(after([](TVBox& box) { box.dwelloraSelectRoom("Dungeon"), box.dwelloraReselectHome(); }), "home");
    EXPECT_EQ(after([](TVBox& box) { box.dwelloraSelectHome(SFHomes()[1]); }), "room");
    EXPECT_EQ(after([](TVBox& box) { box.dwelloraSelectRoom("Office"), box.dwelloraReselectHome(); }),
              "200 210 220 234 96 20");
    EXPECT_EQ(homes().at(1).rooms.back().name, "Office");
    EXPECT_EQ(savedBy(box).get("home", ""), "Cabin");
}

TEST_F(SetupSessions, TheSpeakerPausesAfterItsLabelAndHoldsNobodyUp) {
    TalkingThing& speaker = bring({"speaker", "--code", "printed", "--no-peer-to-peer"});
    SetupApp& app = prepare(speaker, Kind::speaker, phone);
    app.run([](Speaker& session) { session.preflight(); });
    EXPECT_EQ(allHeard(app), "");
    app.run([](Speaker& session) { session.pauseAfterPreAuth = true, session.activate(); });
    EXPECT_EQ(allHeard(app), "40 50 paused");
    app.run([](Speaker& session) {
        EXPECT_EQ(session.preAuthResponse().get("mdN", ""), "Sonvale1,1");
        EXPECT_EQ(session.hallonetTestState(), 0);
    });

    AgentDevice& other = addPhone("Other");
    moveThing(speaker, other, 0.3);
    SetupApp& second = setUp(speaker, Kind::speaker, {"code"}, &other);
    second.run([](Speaker& session) { session.pauseAfterPreAuth = true, session.activate(); });
    ASSERT_TRUE(waitUntilHeard(second, "code")) << "once it runs it does not pause any more";
    second.program.kill();

    app.run([](Speaker& session) { session.activate(); });
    ASSERT_TRUE(waitUntilHeard(app, "250"));
    EXPECT_EQ(app.codeFlags, 0u);
    EXPECT_EQ(savedBy(speaker).get("key", ""), cabinKey);
    speaker.kill();
    EXPECT_THAT(allHeard(app), EndsWith(speakerEnd)) << "once it has confirmed it may go";
    app.run([](Speaker& session) { EXPECT_EQ(session.hallonetTestState(), 3); });
    EXPECT_EQ(
        SFVexaWordTimingInfo::timingInfoArrayWithSerializableArray(app.infos.at(0).get("vexaTI", Array()))->size(),
        split(app.infos.at(0).get("vexaText", ""), ' ').size());
}

TEST_F(SetupSessions, ACodeThatIsPlayedIsOfferedUntilItIsSkipped) {
    TalkingThing& speaker = bring({"speaker", "--code", "audio"});
    SetupApp& app = setUp(speaker, Kind::speaker, {"code"});
    EXPECT_EQ(allHeard(app), "40 50 60 code");
    app.run([](Speaker& session) { session.playAudioPasscodeAgain(); });
    EXPECT_EQ(std::pair(allHeard(app), 0x800u), std::pair(std::string("code"), app.codeFlags));
    app.run([](Speaker& session) { session.playAudioPasscodeAgain(), session.skipAudioPasscode(); });
    EXPECT_EQ(allHeard(app), "");
    EXPECT_EQ(codeOf(speaker), "") << "nobody has asked it to speak";

    app.held.clear();
    tryCode(app, "none");
    EXPECT_EQ(app.codeFlags, 0x10400u);
    EXPECT_THAT(allHeard(app), EndsWith(speakerEnd));
}

TEST_F(SetupSessions, TheSpeakerAsksForWhatIsMissingAndTheAnswersMendIt) {
    for (const FactInfo* fact : {&facts::storeAccount, &facts::homeCloud, &facts::locationServices,
                                 &facts::voiceAssistant, &facts::appRestore})
        phone.device.setFact(*fact, false);
    phone.device.setFact(facts::musicOffer, true);
    phone.device.setFact(facts::language, "es_MX");
    phone.app.run([] { *setAppInstalled("com.velmar.Home", false); });

    TalkingThing& speaker = bring({"speaker"});
    SetupApp& app = setUp(speaker, Kind::speaker);
    ASSERT_TRUE(waitUntilHeard(app, "app"));
    world.advance(3s);
    phone.device.setFact(facts::appRestore, true);
    EXPECT_EQ(allHeard(app),
              "40 50 60 code 70 124 store cloud location assistant app app home room language personal "
              "terms share music " +
                  speakerEnd);
    EXPECT_EQ(app.offered, (Texts{"English (Australia)", "English (United Kingdom)", "English (United States)",
                                  "Spanish (Mexico)"}));
    EXPECT_EQ(savedBy(speaker).get("language", ""), "en-AU");
    EXPECT_TRUE(savedBy(speaker).get("personalRequests", false));

    // Only the store was skipped. And it is no counterpart of itself.
    speaker.type("again");
    SetupApp& again = setUp(speaker, Kind::speaker, {"language"});
    EXPECT_THAT(allHeard(again), EndsWith("124 store home room language"));
    again.run([](Speaker& session) { session.vexaLanguagePicked(3), session.vexaLanguagePicked(-1); });
    allHeard(again);
    EXPECT_EQ(savedBy(speaker).get("language", "?"), "");
    EXPECT_EQ(homes().at(0).speakersIn("Basement").size(), 1u);
}

TEST_F(SetupSessions, FurtherSpeakersOfARoomAreOfferedAStereoPair) {
    TalkingThing& first = bring({"speaker", "--name", "First", "--colour", "2"});
    allHeard(setUp(first, Kind::speaker));
    for (const auto& [name, asked] :
         {std::pair{"Second", "room stereo personal"}, {"Third", "room multiple stereo personal"}}) {
        TalkingThing& speaker = bring({"speaker", "--name", name});
        SetupApp& app = setUp(speaker, Kind::speaker);
        EXPECT_THAT(allHeard(app), HasSubstr(asked));
        app.run([](Speaker& session) { EXPECT_EQ(session.stereoCounterpartColor(), 2); });
        EXPECT_EQ(savedBy(speaker).get("stereo", ""), "left");
        EXPECT_EQ(savedBy(speaker).get("counterpart", ""), first.identifier.text());
    }
    EXPECT_EQ(homes().at(0).speakersIn("Basement").at(0), (SFHomeAccessory{"First", first.identifier, 2}));
}

TEST_F(SetupSessions, TheNewPhoneAsksForATypedCodeAndStops) {
    TalkingThing& thing = bring({"new-phone"});
    SetupApp& app = setUp(thing, Kind::phone, {"code"});
    EXPECT_EQ(allHeard(app), "60 code");
    thing.type("manual");
    EXPECT_EQ(allHeard(app), "401");
    tryCode(app, "000");
    EXPECT_EQ(app.codeFlags, 0x10000u);

    tryCode(app, codeOf(thing));
    ASSERT_TRUE(waitUntilHeard(app, "300"));
    EXPECT_EQ(app.infos.at(0), (Dictionary{{"progress", 0.0}, {"remainSecs", -1.0}}));
    thing.type("stop");
    EXPECT_THAT(allHeard(app), EndsWith("97 300 400"));
    EXPECT_TRUE(advertisesNeed(thing));
}

TEST_F(SetupSessions, FilesArriveInsideTheSetupAndOnlyWithIt) {
    const Bytes large = Random(1).bytes(250'000);
    *replaceFile(folder.path() / "large", large);
    *replaceFile(folder.path() / "empty", {});
    TalkingThing& thing = bring({"new-phone", "--migrate"});
    std::vector<Error> completions;
    const auto migrate = [&](SetupApp& app, AffinorFileTransferItem last, Duration beforeFinish) {
        ASSERT_TRUE(waitUntilHeard(app, "410"));
        app.run<NewPhone>([&](NewPhone& session) {
            const auto transfer = keepInProgram(session.fileTransferSessionTemplate());
            transfer->completionHandler = [&](const Error& error) {
                completions.push_back(error);
                session.sendAppEvent({{"MigrateDone", true}});
            };
            transfer->activate();
            transfer->addItem({folder.path() / "large"});
            transfer->addItem(last);
            session.dispatchQueue->after(beforeFinish, [transfer] { transfer->finish(); });
        });
    };

    SetupApp& hostile = setUp(thing, Kind::phone);
    migrate(hostile, {.filename = "../escaped"}, 0s);
    allHeard(hostile);
    EXPECT_TRUE(hostile.error);
    EXPECT_THAT(thing.said(), Not(HasSubstr("got the file")));

    SetupApp& app = setUp(thing, Kind::phone);
    migrate(app, {folder.path() / "empty"}, 20s);
    EXPECT_THAT(allHeard(app), EndsWith("310 20"));
    EXPECT_THAT(completions, testing::ElementsAre(testing::IsTrue(), Error()));
    EXPECT_THAT(thing.said(), HasSubstr("hears {\"MigrateDone\":true}.")) << "the setup has waited for the files";
    const Texts files = textsIn(savedBy(thing).at("files"));
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(*readFile(files[0]), Bytes());
    EXPECT_TRUE(*readFile(files[1]) == large);
}

}  // namespace
