#pragma once

#include <gmock/gmock.h>

#include "tests/setup-agents/RemoteWorld.h"
#include "vuvidir/setup/DialogueMessages.h"
#include "vuvidir/setup/SFDeviceSetupR417Session.h"
#include "vuvidir/setup/SFDeviceSetupSessionQuolm.h"

// An app in place of a card. It notes what its session says, "35 60 code", and answers as a user would who takes the
// first of everything, but for the prompts that are `held`.
struct SetupApp {
    template <class Session = SFDeviceSetupR417Session>
    void run(const std::function<void(std::type_identity_t<Session>&)>& action) {
        program.run([&] { action(dynamic_cast<Session&>(**session)); });
        program.device.world.settle();
    }
    std::string takeHeard();
    bool hasHeard(std::string_view word) const { return std::ranges::count(heard, word) > 0; }

    TestProgram& program;
    TalkingThing& thing;
    std::unique_ptr<SFDeviceSetupSession>* session = nullptr;  // in that program
    std::set<std::string> held;

    std::vector<std::string> heard;
    std::vector<Dictionary> infos;  // of the events that had any
    Error error;
    std::uint32_t codeFlags = 0;
    std::int32_t throttleSeconds = 0;
    std::vector<std::string> offered;  // by the last prompt with a list
    std::int64_t offeredIndex = 0;
};

// A phone with an account and a network, and the things that it sets up. Its cards are held.
class SessionWorld : public AgentWorld {
public:
    static inline const std::string cabinKey = std::string(32, 'c') + std::string(32, '7');

    AgentDevice& addPhone(const std::string& name, const std::string& account = kim);
    TalkingThing& bring(Arguments arguments);             // with --save; its name is "Thing" unless it is given one
    Dictionary savedBy(const TalkingThing& thing) const;  // empty: no file
    static std::string codeOf(TalkingThing& thing);       // the one that it has shown or said last

    // The session is activated; no time passes.
    SetupApp& setUp(TalkingThing& thing, setup::Kind kind, std::set<std::string> held = {},
                    AgentDevice* from = nullptr);
    SetupApp& prepare(TalkingThing& thing, setup::Kind kind, AgentDevice& from);
    testing::AssertionResult waitUntilHeard(const SetupApp& app, std::string_view word);
    bool advertisesNeed(const TalkingThing& thing);

    // Opens a session past all checks of the phone's end, and answers the status of each request.
    std::vector<std::int64_t> sendRaw(TestDevice& from, const Uuid& to, std::string_view service,
                                      const std::vector<Dictionary>& requests);

    const TemporaryFolder folder;
    AgentDevice& phone = addPhone("Phone");

private:
    std::list<TalkingThing> things_;
    std::list<SetupApp> apps_;
};
