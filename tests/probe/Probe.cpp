#include "tests/probe/Probe.h"

#include <cstdio>

#include "platform/kondu/Connection.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tests/probe/CompanionProbe.h"
#include "tests/probe/DiscoveryProbe.h"
#include "tests/probe/HoldCommands.h"
#include "tests/probe/MessageProbe.h"
#include "tests/probe/NeighbourProbe.h"
#include "tests/probe/RemoteProbe.h"
#include "tests/probe/SessionProbe.h"
#include "tests/probe/SetupProbe.h"
#include "tests/probe/StylusProbe.h"
#include "vuvidir/DiscoveryRequests.h"
#include "vuvidir/LegacyMessages.h"
#include "vuvidir/Names.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFNode.h"
#include "vuvidir/SFOperation.h"
#include "vuvidir/SetupRequests.h"
#include "vuvidir/nearby/SessionRequests.h"

namespace {

constexpr std::string_view usage = R"(usage: probe COMMAND
  companion sign-in|sign-out    tell the companion endpoint
  offer-stream NAME    offer a companion service, and print its ticket
  open-stream TICKET   open a stream; both take --send FILE, --save FILE, --close-after BYTES, --pause MILLISECONDS
  ping                 wait for any answer of the client service
  wait-started         print "started", then "served", at each start of the daemon
  state [WHAT]         print the state dump
  stylus-ui            under the identifier of the stylus card or the pill: print conveyd's calls; each line taps Pair
  list                 print the requests of the client service
  request NAME         make one of them, and print the code of its error
  hold ASSERTION       take the assertion and stay
  hold-unlocked [SECONDS]       keep the key bag unlocked, and stay
  power-source NAME [PERCENT]   publish a power source, and stay
  discover FLAGS [--changes FLAGS] [--rate N] [--threshold DBM]   print who is found, changed and lost
  alert [TYPE]         print whether this device is the one to alert
  link serve ID        answer the Affinor requests with that identifier with what they hold
  link ask DEVICE ID JSON   make one, and print the response
  pairing [--abort REASON]  print the pairing registry's notifications; abort each pairing when it configures
  devices TOPIC [--watch]   print the devices that the topic lists; with --watch also each change
  send TOPIC TO[,TO]... TEXT   send a device message, and print each report. TO: a device, "paired" or an address
      [--count N] [--type N] [--response] [--json] [--timeout SECONDS] [--priority N] [--uuid UUID] [--queue-one ID]
      [--answers ID] [--from ADDRESS] [--bluetooth] [--local] [--force-local] [--fire-and-forget] [--non-waking]
      [--receipt] [--expects-response] [--continuation] [--enforce-timeouts]
  listen TOPIC         print the device messages that come. Topics: com.velmar.probe, com.velmar.probe.open
  pushes [TOPIC]...    enable these topics, and print the pushes that come
  service ID [--pin] [--stay-paired] [--action TYPE] [--quiet]   answer each request with what it holds
  session PEER ID [--pin] [--stay-paired] [--contact CONTACT]    PEER is a bluetooth-id. Each line of the input is a
      [--time ROUNDS]  PIN while one is asked for, else a request; --time prints the median time of a request instead
  keyboard PEER [--time LETTERS]   type on a device, and print what its field says. Lines: "type WHOLE TEXT" and
                       "return" as a local field does; "insert TEXT", "set TEXT", "backspace", "clear", "commit" as keys.
                       --time types so many letters, each after the echo of the last, and prints when each left
  timed-field          a text field that prints, at Return, when each change came
  open-prompt PEER     open that device's password prompt. Each line is a PIN; it leaves once the pairing has finished
  pick USER|--cancel   answer the password picker; the password is the line of the input
  pin-pair PEER        pair by PIN; each line is one
  unlock-frames send PEER [--encrypted] [--no-start]   in conveyd's place, send each file that the input names
  unlock-frames save FOLDER                            likewise, save the frames that come
  legacy JSON...       send these messages on one connection, and print what comes back; "Node": "root" is a root node
  raw SERVICE FILE     send the file's bytes, and wait until the service hangs up
  churn COUNT          connect to both services and leave again, so many times)";

void print(std::string_view line) {
    std::printf("%.*s\n", static_cast<int>(line.size()), line.data());
    std::fflush(stdout);
}

void finish(std::string_view line, int status = 0) {
    print(line);
    Program::current().exit(status);
}

// Lives on the main queue for as long as the program runs.
class Probe {
public:
    void run(const std::string& command, const Arguments& rest) {
        if (command == "ping") return ping([] { finish("answered"); });
        if (command == "wait-started") return waitStarted();
        if (command == "state") return state(rest.empty() ? "" : rest[0]);
        if (command == "stylus-ui") return stylusUICommand();
        if (command == "list") return list();
        if (command == "request" && rest.size() == 1) return request(rest[0]);
        if (command == "hold" && rest.size() == 1) return hold(rest[0]);
        if (command == "hold-unlocked") return holdUnlockedCommand(rest);
        if (command == "power-source" && !rest.empty()) return powerSourceCommand(rest);
        if (command == "discover" && discoverCommand(rest)) return;
        if (command == "alert" && alertCommand(rest)) return;
        if (command == "link" && linkCommand(rest)) return;
        if (command == "pairing" && pairingCommand(rest)) return;
        if (command == "devices" && devicesCommand(rest)) return;
        if (command == "send" && sendCommand(rest)) return;
        if (command == "listen" && listenCommand(rest)) return;
        if (command == "pushes" && pushesCommand(rest)) return;
        if (command == "service" && serviceCommand(rest)) return;
        if (command == "session" && sessionCommand(rest)) return;
        if (runRemoteProbe(command, rest)) return;
        if (command == "unlock-frames" && unlockFramesCommand(rest)) return;
        if (command == "legacy") return sendLegacy(rest);
        if (command == "raw" && rest.size() == 2) return sendRaw(rest[0], rest[1]);
        if (command == "churn" && rest.size() == 1) return churn(parseNumber<int>(rest[0]).value_or(0));
        finish(usage, 2);
    }

private:
    // A refusal is an answer too.
    void ping(Task answered) {
        client_->diagnosticControl("", [answered](Error error) {
            error.domain == kondu::errorDomain ? finish(error.description(), 1) : answered();
        });
    }

    void waitStarted() {
        observer_ = NotifyName(std::string(kSFDaemonStartedName)).observe(SFMainQueue(), [this] {
            print("started");
            client_ = std::make_unique<SFClient>();
            ping([] { print("served"); });
        });
        print("waiting");
    }

    void state(const std::string& what) {
        client_->diagnosticShow(
            what, [](std::string text, Error error) { error ? finish(error.description(), 1) : finish(text); });
    }

    void list() {
        std::vector<std::string> names;
        for (const auto* interface :
             {&kondu::interfaceOf<SFCoreRequests>(), &kondu::interfaceOf<SFAccountRequests>(),
              &kondu::interfaceOf<SFContactRequests>(), &kondu::interfaceOf<SFDiscoveryRequests>(),
              &kondu::interfaceOf<SFSessionRequests>(), &kondu::interfaceOf<SFSetupRequests>(),
              &kondu::interfaceOf<SFHeadphoneRequests>()})
            for (const auto& method : interface->methods) names.push_back(method.name);
        for (const std::string& name : remoteRequestNames()) names.push_back(name);
        finish(join(names, "\n"));
    }

    void request(const std::string& name) {
        const auto done = [](const Error& error) { finish(std::to_string(error.code)); };
        const auto answered = [done](const Value&, const Error& error) { done(error); };
        SFAccountRequests& account = client_->account();
        if (name == "diagnosticControl") return client_->diagnosticControl("", done);
        if (name == "diagnosticShow") return client_->diagnosticShow("ss", answered);
        if (name == "accountForVelmarID") return account.accountForVelmarID("probe@example.com", answered);
        if (name == "myAccount") return account.myAccount(answered);
        if (name == "personInfoWithEmailOrPhone") return account.personInfoWithEmailOrPhone("a@example.com", answered);
        if (name == "requestWithInfo") return account.requestWithInfo({}, answered);
        if (name == "statusInfo") return account.statusInfo(answered);
        if (nearbyRequest(name, done)) return;
        if (setupRequest(*client_, name, done)) return;
        if (remoteRequest(name, done)) return;
        if (name != "activateAssertionWithIdentifier") return finish("no such request", 2);
        client_->activateAssertionWithIdentifier(std::string(kSFAssertionPreventProxCards));
        ping([] { finish("one-way"); });
    }

    void hold(const std::string& assertion) {
        client_->activateAssertionWithIdentifier(assertion);
        ping([] { print("holding"); });
    }

    void sendLegacy(const Arguments& messages) {
        connection_ = kondu::Connection::toService(std::string(kSFLegacyServiceName), SFMainQueue());
        connection_->message = [](const kondu::Message& message) { print(json::write(message.body)); };
        connection_->interrupted = [] { finish("interrupted", 1); };
        for (const auto& text : messages) {
            auto message = json::readDictionary(text);
            if (!message) return finish(message.error().description(), 2);
            if (message->get(legacy::nodeKey, "") == "root")
                (*message)[legacy::nodeKey] = archive(*SFNodeCreateRoot(kSFBrowserKindNetwork));
            connection_->send(*message);
        }
        // The endpoint lets go of each reply in its turn. The second round trip is for what the messages have queued.
        connection_->send({}, [this](auto) { connection_->send({}, [](auto) { finish("done"); }); });
    }

    void sendRaw(const std::string& service, const Path& file) {
        auto bytes = readFile(file);
        if (!bytes) return finish(bytes.error().description(), 2);
        stream_ = kondu::LauncherLine::current()->connect(service);
        stream_->received = [](std::string_view data) { return data.size(); };
        stream_->ended = [] { finish("hung up"); };
        stream_->closed = [](const Error&) { finish("hung up"); };
        stream_->start(SFMainQueue());
        stream_->write(*std::move(bytes));
        stream_->finish();
    }

    // Each round leaves with an assertion held and an operation alive.
    void churn(int rounds) {
        if (rounds <= 0) return finish("done");
        client_ = std::make_unique<SFClient>();
        client_->activateAssertionWithIdentifier(std::string(kSFAssertionPreventProxCards));
        operation_ = std::make_unique<SFOperation>("Probe", [this, rounds](SFOperationEvent, const Dictionary&) {
            ping([this, rounds] { churn(rounds - 1); });
        });
        operation_->resume();
    }

    std::unique_ptr<SFClient> client_ = std::make_unique<SFClient>();
    std::unique_ptr<SFOperation> operation_;
    std::shared_ptr<kondu::Connection> connection_;
    std::unique_ptr<Stream> stream_;
    Subscription observer_;
};

}  // namespace

void startProbe(const Arguments& arguments) {
    if (arguments.empty()) return finish(usage, 2);
    if (runCompanionProbe(arguments)) return;
    Program::current().shared<Probe>()->run(arguments[0], {arguments.begin() + 1, arguments.end()});
}
