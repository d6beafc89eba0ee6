#include <gmock/gmock.h>

#include "Daemon/setup-agents/remote/RemoteRows.h"
#include "Daemon/setup-agents/remote/SDSharedRemoteTextInputClient.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/contacts/ContactStore.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "tests/setup-agents/RemoteWorld.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFClientLine.h"
#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"

using testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

namespace {

Dictionary editData(TextOperation operation, std::string text = {}) {
    return SFTextInputDataForRTIDataPayload(SFRemoteTextInputPayloadFromLegacyAPI(operation, std::move(text)));
}

struct Typing : testing::Test, RemoteWorld {
    // Speaks to the control service without the client classes, and hears "t" of each event.
    TestApp<SFSession> bareSession(TestDevice& device) { return bareSession(device, box); }
    TestApp<SFSession> bareSession(TestDevice& device, const TestDevice& peer, const std::string& contact = {}) {
        auto app = appWith<SFSession>(device);
        app.run([&, events = app.events](SFSession& session) {
            session.peerDevice.identifier = bluetoothIDOf(peer);
            session.serviceIdentifier = SFServiceIdentifierControl;
            session.contactIdentifier = contact;
            session.eventMessageHandler = [=](const auto& event) {
                events->push_back(event.headerFields.get("t", "none"));
            };
            session.activateWithCompletion({});
        });
        return app;
    }
    static void sendEvent(TestApp<SFSession>& app, const Dictionary& headerFields) {
        app.run([&](SFSession& session) { session.sendEvent({{.headerFields = headerFields}}); });
    }
    std::string sessionID() { return screen.notifications().at(0).get("userInfo", Dictionary()).get("sessionID", ""); }

    TestDevice& box = addOwnBox();
};

TEST_F(Typing, OnePromptForEachNeedWhichOutlastsAShortPause) {
    Field field = addField(box);
    world.advance(2s);
    const std::string first = sessionID();
    field.kill();
    world.advance(900ms);
    field = addField(box);
    world.advance(5s);
    EXPECT_EQ(sessionID(), first);

    field.kill();
    world.advance(1100ms);
    EXPECT_THAT(prompts(), IsEmpty());
    field = addField(box);
    world.advance(1s);
    EXPECT_NE(sessionID(), first);

    dismissPrompt();
    world.advance(5s);
    EXPECT_THAT(prompts(), IsEmpty());
    field.kill();
    for (TestDevice* device : {&phone, &box}) device->setFact(facts::screenOn, false);
    world.advance(60s);
    EXPECT_EQ(wakeUpsWithin(24h), 0);
}

TEST_F(Typing, APromptOutlastsAShortRadioGap) {
    const Field field = addField(box);
    world.advance(2s);
    const std::string first = sessionID();
    const auto switchOff = [](TestDevice& device) {
        return [&device](bool isGap) { device.setFact(facts::bluetooth, !isGap); };
    };
    const std::pair<const char*, std::function<void(bool)>> gaps[] = {
        {"the phone's Bluetooth", switchOff(phone)},
        {"the box's Bluetooth", switchOff(box)},
        {"the air", [&](bool isGap) { isGap ? cut(phone, box) : joinAll(); }},
    };
    for (const auto& [name, gap] : gaps) {
        SCOPED_TRACE(name);
        gap(true);
        world.advance(2s);
        EXPECT_THAT(prompts(), SizeIs(1));
        gap(false);
        world.advance(20s);
        ASSERT_THAT(prompts(), SizeIs(1));
        EXPECT_EQ(sessionID(), first);
    }
}

TEST_F(Typing, NoPromptForWhatIsFarForeignOrPreventedAndNoneOutlivesItsBox) {
    TestDevice& foreign = addWithAgents("Foreign", {"tv-box"});
    addField(foreign);
    setDistance(phone, box, 5);
    addField(box);
    world.advance(3s);
    EXPECT_THAT(prompts(), IsEmpty());

    TestProgram& holder = agents.holdAssertion(kSFAssertionPreventKinvaleKeyboard);
    setDistance(phone, box, 1);
    world.advance(3s);
    EXPECT_THAT(prompts(), IsEmpty());
    holder.kill();
    world.advance(2s);
    EXPECT_THAT(prompts(), ElementsAre(bluetoothIDOf(box)));

    Keyboard keyboard = addKeyboard(phone, box);
    cut(phone, box);
    world.advance(11s);
    EXPECT_THAT(prompts(), IsEmpty());
    EXPECT_THAT(keyboard.takeEvents(), ElementsAre("began ", "ended", "error -6753"));
}

TEST_F(Typing, EveryDeviceOfTheAccountIsOfferedWhateverHasChangedSince) {
    TestDevice& desk = addWithAgents("Desk", {"computer", kim});
    desk.setPreference("riServerEnabled", 1);
    const Field field = addField(desk);
    world.advance(3s);
    EXPECT_THAT(prompts(), ElementsAre(bluetoothIDOf(desk)));
    phone.setPreference("somethingElse", 1);
    world.advance(3s);
    EXPECT_THAT(prompts(), ElementsAre(bluetoothIDOf(desk)));
}

TEST_F(Typing, AHeldSessionKeepsTheClientRoleRunning) {
    phone.setPreference("riClientEnabled", 0);
    EXPECT_THAT(stateOf(phone), testing::HasSubstr("Client: off"));
    Keyboard keyboard = addKeyboard(phone, box);
    EXPECT_THAT(keyboard.takeEvents(), ElementsAre("ended"));  // no field has the focus
    EXPECT_THAT(stateOf(phone), testing::HasSubstr("Client: RIA"));
    keyboard.kill();
    EXPECT_THAT(stateOf(phone), testing::HasSubstr("Client: off"));
}

TEST_F(Typing, TheNewestFieldHasTheFocusAndOutlastsARestartOfConveyd) {
    Field older = addField(box, {.prompt = "Name"});
    Keyboard keyboard = addKeyboard(phone, box);
    keyboard.run([](TestKeyboard& typist) { typist.type("ada"); });
    Field newer = addField(box, {.prompt = "Password"});
    keyboard.run([](TestKeyboard& typist) { typist.session.insertText("x"), typist.session.setText("late"); });
    newer.kill();  // the new text still waits behind the clear
    world.advance(1s);
    EXPECT_THAT(newer.takeEvents(), ElementsAre("x", ""));
    EXPECT_EQ(keyboard.object->shown, "ada");
    EXPECT_EQ(keyboard.events->back(), "began Name");

    bool refused = false;
    TestProgram& unentitled = box.client();
    unentitled.run([&] {
        auto& field = *unentitled.keep(std::make_unique<textinput::TextField>(SFMainQueue(), TextFieldTraits()));
        field.refused = [&] { refused = true; };
        field.focus();
    });
    world.advance(1s);
    EXPECT_TRUE(refused);

    conveydOf(box).restart();
    world.advance(2s);
    addKeyboard(phone, box).run([](TestKeyboard& typist) { typist.type("!"); });
    EXPECT_THAT(older.takeEvents(), ElementsAre("ada", "ada!"));
}

TEST_F(Typing, TheEchoEatsNoLetterOfAQuickTypistOrOfALongText) {
    Field field = addField(box);
    Keyboard keyboard = addKeyboard(phone, box);
    std::string typed(fieldTextSizeMax - 60, '-');
    keyboard.run([&](TestKeyboard& typist) { typist.type(typed); });

    // Each echo finds further letters under way.
    int left = 60;
    keyboard.run([&](TestKeyboard& typist) {
        const auto typeOn = [&](int letters) {
            for (; letters > 0 && left > 0; --letters)
                typed += 'a' + --left % 26, typist.type(typed.substr(typed.size() - 1));
        };
        typist.session.textSessionDidChange = [typeOn, show = typist.session.textSessionDidChange](const auto& info) {
            show(info);
            typeOn(3);
        };
        typeOn(30);
    });
    EXPECT_EQ(left, 0);
    EXPECT_TRUE(field.object->text() == typed);
    keyboard.run([](TestKeyboard& typist) { typist.session.sendPayload(editData(TextOperation::insert, "too much")); });
    EXPECT_TRUE(field.object->text() == typed && keyboard.object->shown == typed);
    EXPECT_THAT(keyboard.takeEvents(), ElementsAre("began "));
}

TEST_F(Typing, ACredentialFillsAPlainFieldWithTheNameAndASecureOneWithThePassword) {
    for (const bool isSecure : {false, true}) {
        Field field = addField(box, {.secureTextEntry = isSecure});
        conveydOf(box).run([] { SDSharedRemoteTextInputClient::sharedClient()->handleUsername("ada", "secret"); });
        world.advance(1s);
        EXPECT_EQ(field.object->text(), isSecure ? "secret" : "ada");
    }
}

TEST_F(Typing, ABackspaceTakesAWholeCharacter) {
    Field field = addField(box);
    Keyboard keyboard = addKeyboard(phone, box);
    for (const char* character :
         {"e\u0301", "\U0001F1E9\U0001F1EA", "\U0001F44D\U0001F3FD", "\U0001F468\u200D\U0001F469\u200D\U0001F467"}) {
        keyboard.run([&](TestKeyboard& typist) {
            typist.session.clearText();
            typist.session.insertText(std::string(character) + character);
            typist.session.deleteTextBackward();
        });
        EXPECT_EQ(field.object->text(), character);
    }
}

TEST_F(Typing, NonsenseChangesNothing) {
    Field field = addField(box);
    auto session = bareSession(phone);
    sendEvent(session, {{"o", 2}, {"rp", editData(TextOperation::insert, "kept")}});
    const auto with = [](const char* key, Value value) {
        Dictionary data = editData(TextOperation::clear);
        data[key] = std::move(value);
        return Dictionary{{"rp", data}};
    };
    const std::pair<Dictionary, const char*> cases[] = {
        {{{"o", 258}}, "Bad event opcode"},
        {{{"o", "2"}}, "Bad event opcode"},
        {{{"o", 8}}, "Unknown event opcode: 8"},
        {{{"o", 4}}, "Bad insert text text"},
        {{{"o", 5}, {"t", std::string(fieldTextSizeMax + 1, 'x')}}, "Bad set text text"},
        {with("version", 2), "Ignoring text input data"},
        {with("data", Dictionary{{"edit", Dictionary{{"operation", 2}}}}), "Ignoring text input data"},
        {{{"rp", editData(TextOperation::set, std::string(fieldTextSizeMax + 1, 'x'))}}, "Ignoring text input data"},
        {{{"rp", editData(TextOperation{77})}}, "Ignoring text input data"},
        {{{"rp", SFTextInputDataForSystemPayload({.state = TextFieldState{.text = ""}})}}, "Ignoring text input data"},
    };
    for (const auto& [headerFields, complaint] : cases) {
        box.log->clear();
        sendEvent(session, headerFields);
        EXPECT_TRUE(box.log->contains(complaint)) << complaint;
    }
    world.advance(1s);
    EXPECT_THAT(field.takeEvents(), ElementsAre("kept"));
}

TEST_F(Typing, APeerThatIsProvenButNotOfTheAccountTypesAndHearsOnlyIfThatIsAllowed) {
    TestDevice& guest = addWithAgents("Guest", {});
    auto stranger = bareSession(guest);
    auto host = appWith<SFService>(box);
    host.run([](SFService& service) {
        service.identifier = "pairing";
        service.setPINPolicy(SFPINPolicy{.pin = "1234", .stayPaired = true});
        service.activateWithCompletion({});
    });
    appWith<SFSession>(guest).run([&](SFSession& session) {
        session.peerDevice.identifier = bluetoothIDOf(box);
        session.serviceIdentifier = "pairing";
        session.promptForPINHandler = [&](auto...) { session.tryPIN("1234"); };
        session.activateWithCompletion({});
        session.pairSetup(SFSession::StayPaired::yes, {});
    });
    auto paired = bareSession(guest);
    ASSERT_EQ(paired.object->info().proof, SFProof::storedKey);
    Keyboard waiting = addKeyboard(guest, box);
    Field field = addField(box);

    const auto tryAll = [&](TestApp<SFSession>& app) {
        sendEvent(app, {{"o", 4}, {"t", "a"}});
        app.run([&](SFSession& session) {
            session.sendObject({{"rp", editData(TextOperation::insert, "b")}});
            session.sendRequest({{.headerFields = {{"o", 1}}}}, [events = app.events](const auto& response) {
                if (response) events->push_back(response->headerFields.get("name", ""));
            });
        });
    };
    tryAll(paired);
    field.run([](auto& local) { local.setText("secret "); });
    world.advance(30s);
    EXPECT_THAT(paired.takeEvents(), IsEmpty());
    EXPECT_THAT(waiting.takeEvents(), ElementsAre("ended", "error -6722"));

    box.setPreference("rdEvavePairedOnly", 0);
    tryAll(stranger);
    tryAll(paired);
    EXPECT_THAT(field.takeEvents(), ElementsAre("secret ", "secret a", "secret ab"));
    EXPECT_THAT(paired.takeEvents(), testing::UnorderedElementsAre("secret a", "secret ab", "Box"));
    EXPECT_THAT(stranger.takeEvents(), IsEmpty());
}

TEST_F(Typing, AContactTypesAndHearsNothing) {
    const TestAccounts accounts(world);
    const auto person = [&](const std::string& name, const std::string& knows) -> TestDevice& {
        TestDevice& device = addDevice(name);
        accounts.signIn(device, {.name = name + "@example.com"});
        device.run([&] { *ContactStore().save({.identifier = knows, .emailAddresses = {knows + "@example.com"}}); });
        installNearby(device, {addAccountAgentRows, addRemoteAgentRows});
        return device;
    };
    TestDevice &host = person("ann", "bert"), &visitor = person("bert", "ann");
    host.setPreference("riServerEnabled", 1);
    host.setPreference("rdEvavePairedOnly", 0);
    world.advance(10s);

    auto contact = bareSession(visitor, host, "ann");
    ASSERT_EQ(contact.object->info().proof, SFProof::contact);
    Field field = addField(host);
    field.run([](auto& local) { local.setText("secret"); });
    sendEvent(contact, {{"o", 4}, {"t", "a"}});
    sendEvent(contact, {{"rp", editData(TextOperation::startSession)}});
    EXPECT_THAT(field.takeEvents(), ElementsAre("secret"));
    EXPECT_THAT(contact.takeEvents(), IsEmpty());
}

TEST_F(Typing, CallsWithoutASessionOrAHelperAreRefused) {
    struct Line : SFClientLine {
        Line() : SFClientLine(SFMainQueue(), [] {}) {}
    };
    auto app = appWith<Line>(phone);
    app.run([&](SFClientLine& line) {
        const auto note = [&](const Error& error) { app.events->push_back(std::to_string(error.code)); };
        line.remote<SFRemoteInteractionRequests>()->remoteInteractionSessionInsertText("a", note);
        line.remote<SFRemoteInteractionRequests>()->remoteInteractionSessionSendPayload(editData(TextOperation::clear),
                                                                                        note);
        line.remote<SFAutoFillHelperRequests>()->autoFillHelperTryPIN("1234", note);
    });
    EXPECT_THAT(app.takeEvents(), ElementsAre("-6720", "-6720", "-6720"));
}

}  // namespace
