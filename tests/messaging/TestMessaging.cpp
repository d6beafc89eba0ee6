/*
 * Sets up phones with the messaging programs and listeners that talk to their parleyd. addPhone
 * installs the daemon, the app and the helpers and files them under the device's name, where
 * parleydOf and its siblings find them. A TestListener connects from a program of its own, and its
 * handlers fill setupInformation and heard; request and take let the world settle before they look
 * at the outcome, while post only sends.
 */
#include "tests/messaging/TestMessaging.h"

#include "messaging/Textery/Textery.h"
#include "messaging/agents/Ferrywright/Ferrywright.h"
#include "messaging/agents/Keepwell/Keepwell.h"
#include "messaging/agents/Postwright/Postwright.h"
#include "messaging/agents/Remoulder/Remoulder.h"
#include "messaging/agents/Scythewell/Scythewell.h"
#include "messaging/parleyd/Parleyd.h"
#include "platform/chatter/store/KeepwellProtocol.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/chatterbase/RemoulderMessages.h"
#include "platform/settings/RadioFacts.h"

TestListener::TestListener(TestDevice& device, std::string listenerID, ListenerSetup setup)
    : program(device.client({.identifier = setup.bundleID, .entitlements = {{"com.velmar.parleyd", true}}})) {
    program.run([&] {
        connection_ = program.keep(std::make_unique<IMDaemonConnection>(listenerID, setup)).get();
        // The handlers are in place before connect, so nothing that arrives can be missed. They
        // hold `this`, so a listener must stay at its address.
        connection_->registered = [this](const Dictionary& information) { setupInformation = information; };
        connection_->heard = [this](const std::string& name, const Array& arguments) {
            heard.emplace_back(name, arguments);
        };
        connection_->connect();
    });
    device.world.settle();
}

kondu::Answer TestListener::request(std::string name, Array arguments) {
    // The answer is shared with the callback because that may outlive this call. It starts as
    // inProgress, which is what the caller gets if no reply has come once the world has settled.
    const auto answer = std::make_shared<kondu::Answer>(kondu::Answer{posixError(posix::inProgress)});
    program.run([&] { connection_->send(name, arguments, [answer](const kondu::Answer& given) { *answer = given; }); });
    program.device.world.settle();
    return *answer;
}

void TestListener::post(std::string name, Array arguments) {
    program.run([&] { connection_->send(name, arguments); });
}

std::vector<Array> TestListener::take(std::string_view endOfName) {
    program.device.world.settle();
    std::vector<Array> taken;
    for (const auto& [name, arguments] : heard)
        if (name.ends_with(endOfName)) taken.push_back(arguments);
    // Messages with other endings stay, in their order, for a later call. An empty ending takes
    // everything.
    std::erase_if(heard, [&](const auto& message) { return message.first.ends_with(endOfName); });
    return taken;
}

TestDevice& TestMessaging::addPhone(const std::string& name, const std::string& account, const std::string& number) {
    TestDevice& device = addDevice(name, {.account = account});
    if (!number.empty()) {
        device.setFact(facts::simStatus, "ready");
        device.setFact(facts::phoneNumber, number);
    }
    const std::pair<const char*, void (*)()> helpers[] = {
        {ferrywright::serviceName, startFerrywright}, {remoulder::serviceName, startRemoulder},
        {postwrightServiceName, postwrightMain},      {keepwell::serviceName, keepwellMain},
        {"com.velmar.scythewell", scythewellMain},
    };
    Helpers installed;
    for (const auto& [identifier, start] : helpers)
        installed[identifier] = &device.install(builtManifest(identifier), start);
    // The name is the key, so two phones of one test need different names: the later would take
    // over the entry of the earlier.
    phones_[name] = {&device.install(builtManifest(messagingDaemonIdentifier), daemonMain),
                     &device.install(builtManifest(kCHBTextAppBundleIdentifier), startTextery),
                     std::make_unique<TestScreen>(device), installed};
    world.settle();
    return device;
}

TestListener& TestMessaging::listen(TestDevice& device, Capabilities capabilities, std::string listenerID) {
    return listenWith(device, {.capabilities = capabilities}, std::move(listenerID));
}

TestListener& TestMessaging::listenWith(TestDevice& device, ListenerSetup setup, std::string listenerID) {
    // Counted before the new listener is added, so the first is com.example.listener1. Listeners
    // stay in the list even after they leave, which keeps the names distinct.
    const std::string ownName = "com.example.listener" + std::to_string(listeners_.size() + 1);
    // A given bundle ID stays. The listener ID still falls back to ownName, so the two differ when
    // only the bundle ID was given.
    if (setup.bundleID.empty()) setup.bundleID = ownName;
    // A std::list keeps its elements in place, so earlier references and the handlers' `this`
    // survive further listeners.
    return listeners_.emplace_back(device, listenerID.empty() ? ownName : listenerID, std::move(setup));
}
