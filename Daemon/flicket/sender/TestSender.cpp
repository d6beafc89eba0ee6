#include "Daemon/flicket/sender/TestSender.h"

#include <algorithm>

#include "Daemon/browsing/BrowsingRows.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket/sender/SenderRows.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/log/Log.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"

namespace {

void serve(ScriptedReceiver& receiver, const std::shared_ptr<HttpServerConnection>& connection,
           const HttpServerConnection::Request& arrived) {
    const auto request =
        receiver.requests.emplace_back(std::make_shared<ScriptedReceiver::Request>(ScriptedReceiver::Request{
            arrived->path(), arrived->headers, connection->remote.port, connection->peerChain()}));
    const ScriptedReceiver::Answer answer = receiver.answers[request->path];
    request->respond = weakly(connection.get(), [arrived, answer](HttpServerConnection& open) {
        open.respond(arrived, answer.status, {}, answer.body);
    });
    if (arrived->headers.expectsContinue()) {
        if (answer.status >= httpStatus::badRequest) return request->respond();
        connection->respond(arrived, httpStatus::proceed);
    }
    if (request->path == "/Upload" && !receiver.readsUploads) return;
    arrived->readBody(64 << 20, Program::current().mainQueue, [request, held = answer.held](Result<Bytes> body) {
        request->body = body.valueOr({});
        if (body && !held) request->respond();
    });
}

}  // namespace

const ScriptedReceiver::Request& ScriptedReceiver::request(std::string_view path) const {
    const auto found = std::ranges::find(requests.rbegin(), requests.rend(), path, &Request::path);
    CHECK(found != requests.rend());
    return **found;
}

Dictionary ScriptedReceiver::bodyOf(std::string_view path) const { return *plist::readDictionary(request(path).body); }

std::size_t ScriptedReceiver::count(std::string_view path) const {
    return std::ranges::count(requests, path, &Request::path);
}

TestSender::TestSender() : daemon(installConveyd(phone, {addBrowsingRows, addSenderRows})) {
    phone.setFact(facts::deviceName, "Desk");
    world.settle();
}

ScriptedReceiver& TestSender::addScripted(const std::string& name, int flags, const std::string& address) {
    ScriptedReceiver& receiver = scripted.emplace_back();
    receiver.node.realName = receiver.node.serviceName = formatText("abcdef0123%02d", scripted.size());
    receiver.node.displayName = receiver.node.computerName = name;
    receiver.node.domain = kFlicketServiceDomain;
    receiver.node.flags = flags;
    Dictionary introduction{{kSFOperationReceiverComputerNameKey, name}, {kSFOperationReceiverModelNameKey, "Model"}};
    receiver.answers["/Ask"].body = *plist::write(introduction);
    HttpServerOptions options{.port = kFlicketPort};
    if (!address.empty()) {
        introduction[kSFOperationReceiverRecordDataKey] = credentialsOf(address).record;
        options.identity = identityOf(address);
    }
    receiver.answers["/Discover"].body = *plist::write(introduction);

    const auto opened = [&receiver](const std::shared_ptr<HttpServerConnection>& connection) {
        connection->request = weakly(connection.get(), [&receiver](HttpServerConnection& open, const auto& request) {
            serve(receiver, open.shared_from_this(), request);
        });
        connection->schedule();
    };
    TestProgram& program = *(receiver.program = &world.addDevice(name).client());
    program.run([&] {
        Program::current().publish<Network>(network.host(name));
        program.keep(std::make_unique<HttpServer>(
            options,
            HttpServerEvents{.opened = opened, .closed = [&receiver](auto) { ++receiver.closedConnections; }}));
        program.keep(*discovery.host(name)->publish({receiver.node.serviceName, "_flicket._tcp.", "local"},
                                                    kFlicketPort, {{"flags", std::to_string(flags)}}, allInterfaces,
                                                    [](auto&) {}));
    });
    return receiver;
}

void TestSender::answer(ScriptedReceiver& receiver, std::string_view path) {
    receiver.program->run(receiver.request(path).respond);
    world.advance(10s);
}

Value TestSender::makeFile(const Path& name, std::string_view content) {
    *makeFolders((files / name).parent_path());
    *replaceFile(files / name, asBytes(content));
    return fileURLForPath(files / name);
}

SDFlicketSession& TestSender::send(const SFNode& person, Array items, Duration time) {
    reported.clear();
    SDFlicketSession* session = daemon.run([&] {
        const auto made = daemon.keep(std::make_shared<SDFlicketSession>(person, items));
        for (const auto& [key, value] : properties) made->setProperty(value, key);
        made->clientBundleID = app.bundleID;
        made->client = app.peer;
        made->setDelegate([this](auto event, const auto& results) { reported.emplace_back(event, results); });
        made->start();
        return made.get();
    });
    world.advance(time);
    return *session;
}

void TestSender::stop(SDFlicketSession& session) {
    daemon.run([&] { session.stop(); });
    world.advance(10s);
}

std::string TestSender::events() const {
    std::vector<std::string> codes;
    for (const auto& [event, results] : reported)
        if (event != kSFOperationEventProgress || codes.back() != "7") codes.push_back(std::to_string(event));
    return join(codes, " ");
}

std::string TestSender::errorText() const {
    const auto error = unarchive<Error>(lastResults().at(kSFOperationErrorKey));
    if (!error) return "";
    const Error cause = error->underlying();
    return std::to_string(error->code) + (cause ? " " + cause.domain + " " + std::to_string(cause.code) : "");
}
