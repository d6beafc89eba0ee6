// bench-road answer|ask PEER_ID: the road of one attempt without any keys. A sighting, a connection, three round trips,
// a peer-to-peer link and one measurement.
#include "platform/bluetooth/Advertiser.h"
#include "platform/bluetooth/Link.h"
#include "platform/bluetooth/Scanner.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/queues/Program.h"
#include "platform/wifi/LinkInformation.h"
#include "platform/wifi/PeerRadio.h"
#include "tests/bench/ipc/Bench.h"

namespace {

constexpr auto kind = bluetooth::Kind::watchSetup;  // no computer looks for these
constexpr std::string_view port = "bench.road";
constexpr std::size_t packetSize = 200;

struct End {
    void startNetwork(Task started) {
        radio = wifi::PeerRadio::make(queue);
        const auto check = [started](wifi::PeerRadio::Network, int error) {
            CHECK(!error);
            started();
        };
        CHECK(!radio->ZPLKDeviceStartNetwork({{kZPLKMacAddressKey, peer.macAddress}}, {check, [](int) {}}));
    }

    const std::shared_ptr<Queue> queue = Program::current().mainQueue;
    wifi::SecurePeer peer{{}, SecureBytes(64, 1)};
    std::unique_ptr<wifi::PeerRadio> radio;
    std::unique_ptr<bluetooth::Link> link;
};

struct Answerer : End {
    void start() {
        CHECK(advertiser.start({0}));
        sayReady();
    }

    void accept(std::unique_ptr<bluetooth::Link> accepted) {
        link = std::move(accepted);
        link->setHandlers({.received = [this](const Bytes& packet) { link->send(packet); }, .ended = [](auto&) {}});
        radio.reset();
        startNetwork([] {});
        radio->startAnsweringPeers(peer);
    }

    bluetooth::Advertiser advertiser{queue, kind};
    bluetooth::LinkListener listener{queue, port, std::bind_front(&Answerer::accept, this)};
};

struct Asker : End {
    void start() { scanner.start(); }

    void sighted(const bluetooth::Sighting& sighting) {
        scanner.stop();
        link = bluetooth::Link::connect(queue, sighting.sender, port, bluetooth::Encryption::no,
                                        {.connected = [this] { ask(); }, .received = [this](auto&) { answered(); }});
    }

    void ask() { link->send(Bytes(packetSize)); }

    void answered() {
        if (++answers == 1) return ask();
        if (answers == 3) return Program::current().exit(0);
        startNetwork([this] {
            radio->measurePeers(peer, 15s, [this](const Result<wifi::RangingResults>& results) {
                CHECK(results);
                ask();
            });
        });
    }

    bluetooth::Scanner scanner{queue, kind, std::bind_front(&Asker::sighted, this)};
    int answers = 0;
};

void start(const Arguments& arguments) {
    const auto begin = [&](const auto& end) {
        end->peer.macAddress = wifi::linkAddressOf(arguments.at(1));
        end->start();
    };
    arguments.at(0) == "answer" ? begin(Program::current().shared<Answerer>())
                                : begin(Program::current().shared<Asker>());
}

}  // namespace

int main(int argc, char** argv) { runProgram(argc, argv, start); }
