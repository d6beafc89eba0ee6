// bench-messages echo|ask|count N|send N|advertise: device messages to the one other device, and their answers.
#include "platform/bluetooth/Advertiser.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/qdn/QDNService.h"
#include "platform/queues/Program.h"
#include "tests/bench/ipc/Bench.h"

namespace {

constexpr int warmUpTrips = 200, timedTrips = 2000;

struct Talker final : QDNServiceDelegate {
    Talker() { service.addDelegate(*this, Program::current().mainQueue); }

    void send() { CHECK(service.sendProtobuf({Bytes(32), 1}, {peer}, 300)); }

    // Comes on the main queue, with which the delegate was added; the count handed on includes
    // this message.
    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf&, const std::string&,
                                   const QDNMessageContext&) override {
        heard(++count);
    }

    QDNService service{"com.velmar.probe"};
    // Read once, when the Talker is made, so a device must be there by then. It needs service,
    // which is declared above it.
    const std::string peer = QDNCopyIDForDevice(service.devices().at(0));
    std::function<void(int count)> heard;
    int count = 0;
    Stopwatch stopwatch;
};

// Exits from a later task, so that the handler that asks for it can return first.
void exitSoon() {
    Program::current().mainQueue->async([] { Program::current().exit(0); });
}

void start(const Arguments& arguments) {
    Program& program = Program::current();
    const std::string& role = arguments.at(0);
    // Returns before a Talker is made, which would need a peer.
    if (role == "advertise") {
        program.publish<bluetooth::Advertiser>(
            std::make_shared<bluetooth::Advertiser>(program.mainQueue, bluetooth::Kind::activity));
        *program.find<bluetooth::Advertiser>()->start(Bytes(14), 100ms);
        return sayReady();
    }

    Talker& talker = *program.shared<Talker>();
    if (role == "ask") {
        // One message is on its way at a time. The stopwatch restarts at answer 200 and is read at
        // answer 2200, so that 2000 whole trips lie between.
        talker.heard = [&talker](int count) {
            if (count == warmUpTrips) talker.stopwatch.restart();
            if (count < warmUpTrips + timedTrips) return talker.send();
            talker.stopwatch.printSecondsForEach(timedTrips);
            exitSoon();
        };
        // The first message, without which no answer would come to set off the next.
        return talker.send();
    }
    if (role == "echo") talker.heard = [&talker](int) { talker.send(); };
    if (role == "count")
        talker.heard = [wanted = std::stoi(arguments.at(1))](int count) {
            if (count == wanted) exitSoon();
        };
    // Sends all N without waiting for an answer, and only then calls sayReady().
    if (role == "send")
        for (int left = std::stoi(arguments.at(1)); left > 0; --left) talker.send();
    sayReady();
}

}  // namespace

int main(int argc, char** argv) { runProgram(argc, argv, start); }
