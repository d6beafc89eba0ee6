/*
 * Turns QDN's delegate callbacks into a list of events that a test can read. Every start of the
 * program builds a new Life, which serves the topics and appends to the shared Notes; the
 * correspondent holds these notes too, so they outlast the program. send() enters the program and
 * goes through the service of its present Life, while take() settles the world and removes the
 * events of one kind.
 */
#include "tests/neighbourhood/TestCorrespondent.h"

#include <map>

#include "platform/qdn/Topics.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestWorld.h"

using Kind = TestCorrespondent::Event::Kind;

class TestCorrespondent::Life final : QDNServiceDelegate {
public:
    Life(const std::vector<std::string>& topics, std::shared_ptr<Notes> notes) : notes_(std::move(notes)) {
        ++notes_->lives;
        // Held until the constructor returns. Without it a message could be delivered for the
        // first topic while the later ones have no service or delegate yet.
        const Subscription untilAllAreThere = QDNService::holdDelivery();
        for (const std::string& name : topics)
            services.try_emplace(name, name).first->second.addDelegate(*this, Program::current().mainQueue);
    }

    std::map<std::string, QDNService, std::less<>> services;

private:
    void note(Kind kind, const QDNService& service, std::string text, std::string identifier = {},
              const QDNMessageContext& context = {}, std::string fromID = {}) {
        // A message's identifier is the one a response would carry, while a report's or a
        // receipt's is that of the message sent earlier.
        notes_->events.push_back({kind, std::move(text), std::move(identifier), service.topic, std::move(fromID),
                                  context, Program::current().engine.now(), notes_->lives});
    }

    void noteDevices(const QDNService& service, std::string text, const Devices& devices) {
        // With the devices Phone and Watch, "nearby" becomes "nearby Phone Watch"; with none it
        // stays "nearby".
        for (const QDNDevice& device : devices) text += " " + device.name;
        note(Kind::other, service, text);
    }

    void incomingUnhandledProtobuf(QDNService& service, const Account&, const QDNProtobuf& protobuf,
                                   const std::string& fromID, const QDNMessageContext& context) override {
        note(Kind::message, service, std::string(asText(protobuf.data)), context.outgoingResponseIdentifier, context,
             fromID);
        // Runs after the message is noted, so the task finds it among the events. It is called
        // through a copy, which stays whole even if the task sets another by onEachMessage().
        if (const Task inside = notes_->insideMessage) inside();
    }
    void incomingMessage(QDNService& service, const Account&, const Dictionary& message, const std::string& fromID,
                         const QDNMessageContext& context) override {
        note(Kind::message, service, message.description(), context.outgoingResponseIdentifier, context, fromID);
    }
    void didSendWithSuccess(QDNService& service, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override {
        note(Kind::report, service, success ? "sent" : error.text, identifier);
    }
    void hasBeenDeliveredWithContext(QDNService& service, const Account&, const std::string& identifier,
                                     const QDNMessageContext&) override {
        note(Kind::receipt, service, "receipt", identifier);
    }
    void serviceSpaceDidBecomeAvailable(QDNService& service) override { note(Kind::other, service, "space"); }
    void devicesChanged(QDNService& service, const Devices& all) override { noteDevices(service, "devices", all); }
    void nearbyDevicesChanged(QDNService& service, const Devices& near) override {
        noteDevices(service, "nearby", near);
    }
    void connectedDevicesChanged(QDNService& service, const Devices& local) override {
        noteDevices(service, "connected", local);
    }
    void didSwitchActivePairedDevice(QDNService& service, const std::optional<QDNDevice>& device,
                                     const Task&) override {
        noteDevices(service, "active", device ? Devices{*device} : Devices());
    }
    void accountsChanged(QDNService& service, const std::vector<QDNAccount>& accounts) override {
        note(Kind::other, service, accounts.empty() ? "no account" : "account " + accounts.front().loginID);
    }

    const std::shared_ptr<Notes> notes_;
};

namespace {

// The first topic also names the program, so the list must not be empty.
Manifest correspondentsManifest(const std::vector<std::string>& topics) {
    Manifest manifest{.identifier = "correspondent of " + topics.front(),
                      .entitlements = {{qdn::topicsEntitlement, toArray(topics)}}};
    for (const std::string& topic : topics) manifest.notifyNames.push_back(qdn::wakingName(topic));
    return manifest;
}

}  // namespace

// The members are initialised in the order of their declaration, so topics_ and notes_ are ready
// before the program is installed. The entry captures copies of both, and so each new life gets
// the same topics and goes on with the same notes.
TestCorrespondent::TestCorrespondent(TestDevice& device, std::vector<std::string> topics)
    : topics_(std::move(topics)),
      program(device.install(correspondentsManifest(topics_), [topics = topics_, notes = notes_] {
          Program::current().publish<Life>(std::make_shared<Life>(topics, notes));
      })) {}

// Looks in the program that is running now, hence the call from inside program.run(). A topic that
// is named must be one of those given to the constructor.
QDNService& TestCorrespondent::service(std::string_view on) {
    return Program::current().find<Life>()->services.find(on.empty() ? topics_.front() : on)->second;
}

Result<std::string> TestCorrespondent::send(const std::string& text, const QDNService::Destinations& to,
                                            const Dictionary& options, std::string_view on) {
    return program.run([&] { return service(on).sendProtobuf({toBytes(text), 1}, to, 300, options); });
}

std::string TestCorrespondent::destinationOf(const TestDevice& device) {
    return QDNCopyIDForDevice({.uniqueID = Facts(device.device).get(facts::deviceID)});
}

std::vector<std::string> TestCorrespondent::take(Event::Kind kind) {
    program.device.world.settle();
    std::vector<std::string> texts;
    // Collects and removes in one pass, in order of arrival. From message "a", report "sent" and
    // message "b", taking the messages gives "a" and "b" and leaves the report for a later call.
    std::erase_if(events(), [&](const Event& event) {
        if (event.kind == kind) texts.push_back(event.text);
        return event.kind == kind;
    });
    return texts;
}
