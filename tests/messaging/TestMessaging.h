#pragma once

#include "messaging/parleyd/IMDaemon.h"
#include "platform/chatterbase/IMDaemonConnection.h"
#include "tests/neighbourhood/TestNeighbourhood.h"
#include "tests/screen/TestScreen.h"

// A client of a device's parleyd, in a program of its own. It registers again when the daemon was lost. Used from the
// test's body; each call lets the world settle.
class TestListener {
public:
    TestListener(TestDevice& device, std::string listenerID, ListenerSetup setup);

    // The error says why it was not served: kondu::Failure::unanswered for a refusal.
    kondu::Answer request(std::string name, Array arguments = {});
    void post(std::string name, Array arguments = {});  // the same, but nothing has run yet when it returns

    // The arguments of each listener message whose name ends so, since it was last asked for.
    std::vector<Array> take(std::string_view endOfName);
    void leave() { program.kill(); }

    TestProgram& program;
    std::optional<Dictionary> setupInformation;  // the latest reply
    std::vector<std::pair<std::string, Array>> heard;

private:
    IMDaemonConnection* connection_ = nullptr;  // kept by the program
};

// The neighbourhood with the real parleyd, messages app and home process on each device. Link `messaging_testing`.
//
//     struct Greetings : testing::Test, TestMessaging {
//         TestDevice& ann = addPhone("Ann", "ann@example.com");
//         TestListener& app = listen(ann, kCHBListenerCapChats);
//     };
class TestMessaging : public TestNeighbourhood {
public:
    using Helpers = std::map<std::string, TestProgram*>;  // by identifier

    using TestNeighbourhood::TestNeighbourhood;

    // Its parleyd has not run yet. Without an account nobody is signed in, and without a number it has no SIM.
    TestDevice& addPhone(const std::string& name, const std::string& account = {}, const std::string& number = {});

    TestProgram& parleydOf(const TestDevice& device) const { return *phones_.at(device.name).parleyd; }
    TestProgram& appOf(const TestDevice& device) const { return *phones_.at(device.name).app; }
    const Helpers& helpersOf(const TestDevice& device) const { return phones_.at(device.name).helpers; }
    TestScreen& screenOf(const TestDevice& device) const { return *phones_.at(device.name).screen; }

    // Without an ID the listener gets one of its own, which is also its program's identifier.
    TestListener& listen(TestDevice& device, Capabilities capabilities, std::string listenerID = {});
    TestListener& listenWith(TestDevice& device, ListenerSetup setup, std::string listenerID = {});

    // Runs the function with the loaded daemon, on its main queue, and answers what it answers.
    template <class Function>
    auto inDaemon(const TestDevice& device, Function function) {
        parleydOf(device).start();
        world.settle();
        return parleydOf(device).run([&] { return function(IMDaemon::sharedDaemon()); });
    }

private:
    struct Phone {
        TestProgram *parleyd, *app;
        std::unique_ptr<TestScreen> screen;
        Helpers helpers;
    };

    std::map<std::string, Phone> phones_;
    std::list<TestListener> listeners_;
};
