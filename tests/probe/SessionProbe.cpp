#include "tests/probe/SessionProbe.h"

#include <algorithm>

#include "platform/launch/Options.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/Facts.h"
#include "platform/values/Text.h"
#include "tests/probe/ProbeTalk.h"
#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"
#include "vuvidir/nearby/Connections.h"

namespace {

std::string proofOf(const SFSessionInfo& info) {
    return std::string(SFProofName(info.proof)) + (info.peerDevice.paired ? ", paired" : "");
}

void askLineByLine(SFSession& session) {
    withNextLine([&session](const std::string& line) {
        session.sendRequest({{.bodyData = toBytes(line)}}, [&session](const Result<SFResponseMessage>& response) {
            if (!response) return leaveWith(response.error());
            report("response: %s", asText(response->bodyData));
            askLineByLine(session);
        });
    });
}

// Prints the median time of requests of 100 bytes, one after the other.
struct Stopwatch {
    void next(SFSession& session, std::size_t rounds) {
        if (times.size() == rounds) {
            std::ranges::sort(times);
            report("%.1f us", toSeconds(times[rounds / 2]) * 1e6);
            return leaveWith({});
        }
        const Engine& engine = Program::current().engine;
        session.sendRequest({{.bodyData = Bytes(100)}}, [&, this, rounds, sent = engine.now()](const auto& response) {
            times.push_back(engine.now() - sent);
            response ? next(session, rounds) : leaveWith(response.error());
        });
    }

    std::vector<Duration> times;
};

// Takes conveyd's place on this device's links.
struct UnlockFrames {
    void sendLineByLine(const Uuid& peer) {
        withNextLine([this, peer](const std::string& file) {
            const Result<Bytes> bytes = readFile(file);
            if (!bytes) return leaveWith(bytes.error());
            connections.send(peer, 0, {nearby::frameType::autoUnlock, *bytes},
                             [file](const Error& error) { report("%s: %d", Path(file).filename(), error.code); });
            sendLineByLine(peer);
        });
    }

    nearby::Connections connections{SFMainQueue(),
                                    {.ownIdentifier = Uuid::parse(Facts().get(facts::bluetoothID)).value_or(Uuid())}};
    const Subscription changes = connections.observe(
        {.connected = [](auto&) { report("link up"); }, .disconnected = [](auto&, auto&) { report("link down"); }});
    int received = 0;
};

}  // namespace

bool serviceCommand(Arguments arguments) {
    const bool takesPIN = takeFlag(arguments, "--pin"), stays = takeFlag(arguments, "--stay-paired");
    const bool quiet = takeFlag(arguments, "--quiet");
    const auto action = parseNumber<int>(takeOption(arguments, "--action").value_or("0"));
    if (arguments.size() != 1 || !action) return false;

    SFService& service = *Program::current().shared<SFService>();
    service.identifier = arguments[0];
    if (*action != 0) service.setAction({{"action", *action}});
    if (takesPIN) service.setPINPolicy(SFPINPolicy{.digits = 8, .stayPaired = stays});
    service.showPINHandler = [](const std::string& pin) { report("shows %s", pin); };
    service.hidePINHandler = [] { report("hides the PIN"); };
    service.sessionStartedHandler = [](const SFSessionInfo& info) { report("began: %s", proofOf(info)); };
    service.sessionSecuredHandler = [](const SFSessionInfo& info) { report("secured: %s", proofOf(info)); };
    service.sessionEndedHandler = [](const SFSessionInfo&, const Error& error) { report("ended: %d", error.code); };
    service.requestMessageHandler = [&service, quiet](const SFRequestMessage& request) {
        if (!quiet) report("request: %s", asText(request.bodyData));
        SFResponseMessage response(request);
        response.bodyData = request.bodyData;
        service.sendResponse(response);
    };
    service.activateWithCompletion([](const Error& error) { error ? leaveWith(error) : report("serving"); });
    return true;
}

bool sessionCommand(Arguments arguments) {
    const bool usesPIN = takeFlag(arguments, "--pin");
    const auto stay = takeFlag(arguments, "--stay-paired") ? SFSession::StayPaired::yes : SFSession::StayPaired::no;
    const std::string contact = takeOption(arguments, "--contact").value_or("");
    const auto rounds = parseNumber<std::size_t>(takeOption(arguments, "--time").value_or("0"));
    const auto peer = arguments.size() == 2 ? Uuid::parse(arguments[0]) : std::nullopt;
    if (!peer || !rounds) return false;

    SFSession& session = *Program::current().shared<SFSession>();
    session.peerDevice.identifier = *peer;
    session.serviceIdentifier = arguments[1];
    session.contactIdentifier = contact;
    session.errorHandler = leaveWith;
    session.promptForPINHandler = [&session](std::uint32_t flags, int seconds) {
        report("prompt 0x%x, %d s", flags, seconds);
        withNextLine([&session](const std::string& pin) { session.tryPIN(pin); });
    };
    const auto ready = [&session, rounds = *rounds](const Error& error) {
        if (error) return leaveWith(error);
        report("ready: %s", proofOf(session.info()));
        rounds > 0 ? Program::current().shared<Stopwatch>()->next(session, rounds) : askLineByLine(session);
    };
    session.activateWithCompletion(
        [=, &session](const Error& error) { usesPIN && !error ? session.pairSetup(stay, ready) : ready(error); });
    return true;
}

bool unlockFramesCommand(Arguments arguments) {
    const auto secrecy = takeFlag(arguments, "--encrypted") ? nearby::Secrecy::required : nearby::Secrecy::plain;
    const bool starts = !takeFlag(arguments, "--no-start");
    if (arguments.size() != 2) return false;
    UnlockFrames& frames = *Program::current().shared<UnlockFrames>();
    if (arguments[0] == "save") {
        frames.connections.setFrameHandler(
            nearby::frameType::autoUnlock, [&frames, folder = Path(arguments[1])](auto&, const nearby::Frame& frame) {
                const Error error = replaceFile(folder / std::to_string(++frames.received), frame.payload).error();
                error ? leaveWith(error) : report("frame %d: %d bytes", frames.received, frame.payload.size());
            });
        return true;
    }
    const auto peer = Uuid::parse(arguments[1]);
    if (arguments[0] != "send" || !peer) return false;
    if (starts) *frames.connections.addClient(*peer, 0, secrecy);
    frames.sendLineByLine(*peer);
    return true;
}
