#include "Daemon/flicket/receiver/TestReceiver.h"

#include <algorithm>
#include <deque>

#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket/receiver/ReceiverRows.h"
#include "Daemon/flicket/support/CurrentPeers.h"
#include "Daemon/hashes/ContactHashRows.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/tls/TlsStream.h"
#include "platform/values/Archive.h"
#include "platform/values/PropertyList.h"

struct TestReceiver::Manager final : SDFlicketListenerDelegate,
                                     SDNetworkOperationDelegate,
                                     std::enable_shared_from_this<Manager> {
    explicit Manager(TestReceiver& test) : test(test) {}

    void didReceiveNewRequest(SDFlicketListener&, std::shared_ptr<SDNetworkOperation> operation) override {
        test.transfers.push_back(std::make_shared<Transfer>(Transfer{operation, operation->objectKey}));
        operation->delegate = weak_from_this();
        operation->resume();
    }
    void informationDidChange(SDFlicketListener&, const Dictionary& table) override {
        test.information.push_back(table);
    }
    void didReceiveError(SDFlicketListener&, const Error& error) override { test.listenerErrors.push_back(error); }

    void networkOperation(SDNetworkOperation& operation, SFOperationEvent event, const Dictionary& results) override {
        for (Client& client : clients)
            if (client.operation.get() == &operation) return client.events.push_back({event, results});

        Transfer& transfer = **std::ranges::find(test.transfers, operation.objectKey, &Transfer::sessionID);
        transfer.events += (transfer.events.empty() ? "" : " ") + std::to_string(event);
        if (const auto error = unarchive<Error>(results.at(kSFOperationErrorKey));
            event == kSFOperationEventErrorOccurred)
            transfer.events += ":" + std::to_string(error->code);
        if (event == kSFOperationEventProgress) transfer.progress.push_back(results);
        transfer.resultsOf[event] = results;
        if (SFOperationEventIsTerminal(event)) transfer.operation.reset();
    }

    TestReceiver& test;
    std::deque<Client> clients;
};

TestReceiver::TestReceiver() : manager_(std::make_shared<Manager>(*this)) {
    phone.setPreference("EnableDemoMode", true);
    phone.setPreference("AlternateService", false);
    phone.setFact(facts::deviceName, "Sofa");
    senders_ = &desk_.client();
}

TestReceiver::~TestReceiver() {
    if (!daemon) return;
    daemon->run([this] {
        listener.reset();
        transfers.clear();
        manager_.reset();
    });
    world.settle();
}

void TestReceiver::startDaemon(std::string_view mode) {
    phone.setPreference(daemonDefaultsDomain, kSFOperationDiscoverableModeKey, mode);
    daemon = &installConveyd(phone, {addContactHashRows, addReceiverRows});
    world.settle();
    daemon->run([this] {
        listener = std::make_shared<SDFlicketListener>();
        listener->delegate = manager_;
        listener->start();
    });
    world.advance(1s);
}

void TestReceiver::setMode(std::string_view mode) {
    daemon->run([&] { SDStatusMonitor::sharedMonitor()->setDiscoverableMode(mode); });
    world.advance(1s);
}

TestReceiver::Client& TestReceiver::runOperation(std::string_view kind, const Dictionary& properties,
                                                 const std::string& bundleID) {
    Client& client = manager_->clients.emplace_back();
    daemon->run([&] {
        client.operation = std::make_shared<SDNetworkOperation>(kind);
        client.operation->delegate = manager_;
        client.operation->connection = kondu::Peer{.entitlements = {{"application-identifier", bundleID}}};
        for (const auto& [key, value] : properties) client.operation->setProperty(value, key);
        client.operation->resume();
    });
    world.settle();
    return client;
}

TestReceiver::Sender& TestReceiver::connect(std::optional<SigningIdentity> identity, const NetworkAddress& address) {
    Sender& sender = senders_->keep(Sender{world});
    const auto connected = [&sender, identity](Result<NetworkConnection> connection) {
        sender.ended = !connection;
        if (!connection) return;
        sender.stream =
            TlsStream::connect(std::move(connection->stream), {.versionMax = TlsVersion::v1_2,
                                                               .trust = [](const CertificateChain&) { return true; },
                                                               .identity = [identity] { return identity; }})
                .stream;
        sender.stream->received = [&sender](std::string_view bytes) {
            sender.received += bytes;
            return bytes.size();
        };
        sender.stream->ended = [&sender] { sender.ended = true; };
        sender.stream->closed = [&sender](const Error&) { sender.ended = true; };
        sender.stream->start(Program::current().mainQueue);
    };
    senders_->keep(senders_->run(
        [&] { return network.host(senderHost)->connect(address, {}, Program::current().mainQueue, connected); }));
    world.advance(10ms);
    return sender;
}

void TestReceiver::accept(const Dictionary& properties) {
    daemon->run([&] {
        for (const auto& [key, value] : properties) transfer().operation->setProperty(value, key);
        transfer().operation->resume();
    });
    world.advance(2s);
}

void TestReceiver::decline() {
    daemon->run([&] { std::exchange(transfer().operation, nullptr)->invalidate(); });
    world.advance(2s);
}

std::string TestReceiver::request(std::string_view path, std::string_view body, HttpHeaders headers,
                                  std::string_view method) {
    headers.add("Host", "phone");
    headers.add("Content-Length", std::to_string(body.size()));
    return formatRequestHead(method, path, headers).append(body);
}

std::string TestReceiver::message(std::string_view path, const Dictionary& body) {
    return request(path, asText(*plist::write(body)));
}

Dictionary TestReceiver::askFor(const std::vector<std::string>& names, Array links) {
    Array files;
    for (const std::string& name : names)
        files.push_back(Dictionary{{"FileName", name}, {"FileQuelbPath", "./" + name}});
    return {{"SenderID", "abcdef012345"}, {"SenderComputerName", "Desk"}, {"Items", links}, {"Files", files}};
}

std::string TestReceiver::archiveOf(const testArchives::Tree& files) {
    std::string bytes;
    for (const auto& [name, content] : files) bytes += testArchives::cpioEntry("./" + name, content);
    return bytes + testArchives::cpioEnd();
}

testArchives::Tree TestReceiver::received() const {
    const Path base = phone.folder / "Downloads/com.velmar.Flicket";
    testArchives::Tree tree;
    if (!exists(base)) return tree;
    const std::string last = transfers.back()->sessionID + "/";
    for (const auto& [name, content] : testArchives::readTree(base))
        if (name + "/" != last) tree[name.starts_with(last) ? name.substr(last.size()) : name] = content;
    if (tree.empty() && !is_empty(base)) tree["."] = "/";
    return tree;
}

bool TestReceiver::beamingQueueRuns() {
    const auto ran = std::make_shared<bool>(false);
    daemon->run([&] { flicketQueue()->async([ran] { *ran = true; }); });
    world.settle();
    return *ran;
}

void TestReceiver::Sender::write(const std::string& bytes) {
    stream->write(toBytes(bytes));
    world.advance(2s);
}

void TestReceiver::Sender::hangUp() {
    stream->close();
    world.advance(2s);
}

std::vector<TestReceiver::Sender::Answer> TestReceiver::Sender::answers() const {
    constexpr std::string_view version = "HTTP/1.1 ", length = "Content-Length: ", headEnd = "\r\n\r\n";
    std::vector<Answer> all;
    for (std::size_t at = 0, end; (end = received.find(headEnd, at)) != received.npos;) {
        const std::string head = received.substr(at, end - at);
        const std::size_t field = head.find(length);
        const std::size_t size = field == head.npos ? 0 : std::stoul(head.substr(field + length.size()));
        all.push_back({std::stoi(head.substr(version.size())), head, received.substr(end + headEnd.size(), size)});
        at = end + headEnd.size() + size;
    }
    return all;
}

std::string TestReceiver::Sender::statuses() const {
    std::string text;
    for (const Answer& answer : answers()) text += std::to_string(answer.status) + " ";
    return ended ? text + "end" : text.substr(0, text.size() - 1);
}

Dictionary TestReceiver::Sender::message(std::size_t answer) const {
    return *plist::readDictionary(asBytes(answers().at(answer).body));
}
