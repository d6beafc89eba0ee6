/*
 * Runs etherd as a program inside the test's process and connects devices to it over wires in
 * memory. The entrance makes that program when it is first needed, whether by a connection or by a
 * look inside, and what touches its Switchboard goes through the program's main queue. A kill
 * frees the program but leaves its folder, from which the next one starts.
 */
#include "tests/neighbourhood/MemoryEther.h"

#include "etherd/AirService.h"
#include "etherd/PushService.h"
#include "etherd/Switchboard.h"
#include "platform/bluetooth/AirMessages.h"
#include "platform/streams/MemoryStream.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestWorld.h"

using etherd::Switchboard;

class MemoryEther::Entrance final : public Ether {
public:
    Entrance(TestWorld& world, const Path& stateFolder, std::shared_ptr<MemoryLog> log)
        : device_(world.engine, stateFolder, world.seed), log_(std::move(log)) {}

    Result<std::unique_ptr<Stream>> connect() override {
        // Comes before queue(), so a refused connection does not start etherd.
        if (failure) return failure;
        const auto ends = std::make_shared<MemoryWire::Ends>(MemoryWire::connect(device_.engine));
        // The caller has its end at once; the other is handed over when etherd's queue gets to it,
        // hence the shared pair.
        auto ours = std::move(ends->first);
        queue().async([ends] { Program::current().find<Switchboard>()->join(std::move(ends->second)); });
        return ours;
    }

    Queue& queue() {
        if (program_) return *program_->mainQueue;
        program_ = std::make_unique<Program>(device_, "etherd");
        program_->publish<LogSink>(log_);
        // Queued before anybody gets the queue, so later tasks find the Switchboard. It is made in
        // a task because it takes its device and queue from the current program.
        program_->mainQueue->async([] {
            Program& own = Program::current();
            own.publish<Switchboard>(std::make_shared<Switchboard>(own.mainQueue, own.device, own.device.folder));
        });
        return *program_->mainQueue;
    }

    // Others run while the program is freed, and must not find it or its successor meanwhile.
    void kill() {
        const Error before = std::exchange(failure, posixError(posix::connectionRefused));
        if (program_) program_->halt();
        program_.reset();
        // A failure that a test has set outlasts the kill.
        failure = before;
    }

    Error failure;

private:
    Device device_;
    const std::shared_ptr<MemoryLog> log_;
    std::unique_ptr<Program> program_;
};

MemoryEther::MemoryEther(TestWorld& world)
    : stateFolder(world.folder() / "ether"),
      log(std::make_shared<MemoryLog>()),
      entrance_(std::make_shared<Entrance>(world, stateFolder, log)) {}

MemoryEther::~MemoryEther() {
    // kill() puts back the failure it finds, so those who still hold the entrance stay refused and
    // cannot start etherd again.
    setFailure(posixError(posix::connectionRefused));
    kill();
}

std::shared_ptr<Ether> MemoryEther::entrance() const { return entrance_; }

void MemoryEther::kill() { entrance_->kill(); }

void MemoryEther::loseState() {
    // etherd has to be gone before its files are.
    kill();
    remove_all(stateFolder);
}

void MemoryEther::setFailure(Error error) { entrance_->failure = std::move(error); }

void MemoryEther::inside(const std::function<void(etherd::Neighbourhood&)>& action) const {
    // Waits for the action, so callers may let it fill their own local variables.
    entrance_->queue().sync([&] {
        const testDisk::Spared spared;
        action(Program::current().find<Switchboard>()->neighbourhood);
    });
}

void MemoryEther::pushToAccount(const std::string& account, const std::string& topic,
                                const Dictionary& userInfo) const {
    inside([&](etherd::Neighbourhood& hood) {
        for (const ether::Resident& resident : hood.layout.residents)
            if (resident.info.account == account)
                *hood.service<etherd::PushService>()->pushToDevice(resident.info, topic, userInfo);
    });
}

Subscription MemoryEther::advertise(const Bytes& advertisement) {
    using namespace ether;
    const auto line = FrameStream::open(
        *entrance_->connect(), entrance_->queue().shared_from_this(), [](const Frame&) {}, [](const Error&) {});
    // Each call gets its own id, thing 1, thing 2 and so on, so that several can be on the air
    // together.
    const DeviceInfo thing{.id = "thing " + std::to_string(++lastThing_), .isThing = true};
    line->send(Frame::of(ServiceID::line, 0, Hello{protocolVersion, thing}));
    line->send(Frame::of(ServiceID::air, 1, air::Advertise{bluetooth::Kind::serviceWake, advertisement}));
    // The empty function holds the line; when the subscription lets go of it, the line closes and
    // the advertisement ends.
    return Subscription([line] {});
}

std::vector<Bytes> MemoryEther::advertisements(std::optional<bluetooth::Kind> kind) const {
    std::vector<Bytes> all;
    inside([&](etherd::Neighbourhood& hood) { all = hood.service<etherd::AirService>()->advertisements(kind); });
    return all;
}

std::size_t MemoryEther::scannerCount() const {
    std::size_t count = 0;
    inside([&](etherd::Neighbourhood& hood) { count = hood.service<etherd::AirService>()->scannerCount(); });
    return count;
}

std::size_t MemoryEther::repeatingCount() const {
    std::size_t count = 0;
    inside([&](etherd::Neighbourhood& hood) { count = hood.service<etherd::AirService>()->repeatingCount(); });
    return count;
}
