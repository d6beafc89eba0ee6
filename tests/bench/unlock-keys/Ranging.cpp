// bench-ranging answer|measure PEER_ID: measurements, one after the other, on a link to that device.
#include "platform/launch/ProgramEntry.h"
#include "platform/queues/Program.h"
#include "platform/wifi/LinkInformation.h"
#include "platform/wifi/PeerRadio.h"
#include "tests/bench/ipc/Bench.h"

namespace {

constexpr int warmUpRounds = 200, timedRounds = 2000;

struct Ranger {
    // Runs before each measurement and once more at the end. Count 200 restarts the stopwatch and
    // 2200 prints: the rounds begun at 200 to 2199 are the 2000 timed ones.
    void measure() {
        if (count == warmUpRounds) stopwatch.restart();
        if (count++ == warmUpRounds + timedRounds) {
            stopwatch.printSecondsForEach(timedRounds);
            return Program::current().exit(0);
        }
        radio->measurePeers(peer, 15s, [this](const Result<wifi::RangingResults>& results) {
            CHECK(results);
            measure();
        });
    }

    const std::unique_ptr<wifi::PeerRadio> radio = wifi::PeerRadio::make(Program::current().mainQueue);
    wifi::SecurePeer peer;
    int count = 0;
    Stopwatch stopwatch;
};

void start(const Arguments& arguments) {
    Ranger& ranger = *Program::current().shared<Ranger>();
    // Set before the network starts, since both the start and the measurements read it. Both roles
    // fill in the same 64 bytes.
    ranger.peer = {wifi::linkAddressOf(arguments.at(1)), SecureBytes(64, 1)};
    const bool answers = arguments.at(0) == "answer";
    // The measuring side begins from here, once the network has started; the answering side only
    // checks the error.
    const auto started = [&ranger, answers](wifi::PeerRadio::Network, int error) {
        CHECK(!error);
        if (!answers) ranger.measure();
    };
    CHECK(!ranger.radio->ZPLKDeviceStartNetwork({{kZPLKMacAddressKey, ranger.peer.macAddress}}, {started, [](int) {}}));
    if (!answers) return;
    ranger.radio->startAnsweringPeers(ranger.peer);
    sayReady();
}

}  // namespace

int main(int argc, char** argv) { runProgram(argc, argv, start); }
