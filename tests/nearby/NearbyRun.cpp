/*
 * Plays a hundred random steps on three devices, then mends the surroundings and demands that
 * everything look as if nothing had gone wrong. A Client stands for one object in an app and an
 * Errand for one message or frame; their handlers check rules as they are called, and afterwards()
 * turns the final state into lines of text to compare with a fixed set. Apps can die on the way,
 * so replaceDeadApps has to run before the next step uses them. Choices are drawn from dice_,
 * which starts from the seed, so adding or removing a draw changes the later steps of a run.
 */
#include "tests/nearby/NearbyRun.h"

#include <gmock/gmock.h>

#include "Daemon/nearby/LinkNotifications.h"
#include "Daemon/nearby/OwnAdvertisements.h"
#include "Daemon/nearby/SFBLEPipe.h"
#include "etherd/LinkService.h"
#include "etherd/Neighbourhood.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"

namespace {

constexpr int stepCount = 100;
// stranger is the index of the third device in the cast. Two bytes of number can tell 65,536
// errands apart, far more than a hundred steps create.
constexpr std::size_t deviceCount = 3, stranger = 2, numberSize = 2;
constexpr std::uint8_t pipeFrameType = 1;
constexpr Duration settlingTime = 2min;  // beyond every time-out, and the launcher's longest delay
constexpr const char* serviceName = "com.example.echo";

// As a set it holds equal lines once, so one line can speak for three devices or for many clients.
// A device that differs adds a line of its own and fails the comparison.
const std::set<std::string> asInAKindWorld{
    "Phone finds Watch Stranger",
    "Watch finds Phone Stranger",
    "Stranger finds Phone Watch",
    "Phone has a session with Watch: no error",
    "Watch has a session with Stranger: no error",
    "Stranger has a session with Phone: no error",
    "services have 0 members that hold no session",
    "then 0 wake-ups, 0 scanners, 0 advertisements, 0 links",
    "then on each device Connections: 0, Services: 0, Sessions: 0",
};

}  // namespace

NearbyRun::NearbyRun(std::uint64_t seed, std::map<std::string, int>& reached)
    : NearbyWorld(seed), dice_(seed), reached_(reached) {
    const std::pair<const char*, Profile> cast[] = {
        {"Phone", {.account = kim}}, {"Watch", {"watch", kim}}, {"Stranger", {.account = "sam@example.com"}}};
    for (const auto& [name, profile] : cast) {
        // The index is taken before the device is added, so it matches the place the device gets
        // in devices_, identifiers_ and apps_, which run in parallel.
        const auto listen = [this, device = devices_.size()](CoreRegistry&) { listenToFrames(device); };
        devices_.push_back(&addConveyd(name, profile, {listen}));
        identifiers_.push_back(bluetoothIDOf(*devices_.back()));
        apps_.push_back(&appOn(*devices_.back()));
    }
    EXPECT_FALSE(pair(*devices_[0], *devices_[1]));
    misfortunes_.emplace(world, std::vector{facts::radioTopic, facts::screenTopic});
    misfortunes_->alsoHit(ether.stateFolder, [this] { ether.kill(); });
}

void NearbyRun::play() {
    for (int count = 0; count < stepCount; ++count) {
        step();
        replaceDeadApps();
        constexpr Duration pauses[] = {0s, 0s, 0s, 50ms, 50ms, 400ms, 2s, 2s, 11s, 31s};
        // Half the steps follow the one before with no pause at all. The longer pauses give
        // time-outs room to strike while other work is still open.
        if (oneIn(2)) world.advance(pauses[dice_.below(std::size(pauses))]);
    }
    mend();
    EXPECT_EQ(afterwards(), asInAKindWorld);
}

void NearbyRun::step() {
    // The peer is never the device itself: with device 2 and a draw of 1, (2 + 1 + 1) % 3 gives 1.
    const std::size_t device = dice_.below(deviceCount), peer = (device + 1 + dice_.below(2)) % deviceCount;
    // The bounds add up, so their differences are the shares in percent: 6 discoveries, 7
    // services, 12 sessions, 23 frames, 4 misfortunes, 16 disturbances, 25 messages on sessions
    // and 7 invalidations.
    const std::uint64_t what = dice_.below(100);
    if (what < 6) return startDiscovery(device);
    if (what < 13) return startService(device);
    if (what < 25) return void(startSession(device, peer));
    if (what < 48) return sendFrame(device, peer);
    if (what < 52) return misfortunes_->strike();
    if (what < 68) return disturb(device, peer);

    Client* const client = what < 93 ? pickClient<SFSession>() : pickClient<SFNearbyClient>();
    // No fitting client means that the step does nothing. The call must run inside the client's
    // own app.
    if (client) apps_[client->device]->run([&] { what < 93 ? sendOnSession(*client) : invalidate(*client); });
}

void NearbyRun::disturb(std::size_t device, std::size_t peer) {
    TestDevice& one = *devices_[device];
    const std::uint64_t what = dice_.below(10);
    if (what < 3) return setDistance(one, *devices_[peer], std::array{0.3, 1.0, 5.0, 50.0}[dice_.below(4)]);
    if (what < 5) return one.setFact(facts::bluetooth, !oneIn(3));
    if (what < 6) return one.setFact(facts::screenOn, oneIn(2));
    if (what < 7) return oneIn(2) ? conveydOf(one).restart() : conveydOf(one).kill();
    // When the coin falls the other way, control goes on to the advertising update below, which so
    // gets 2.5 of 10 draws instead of 2.
    if (what < 8 && oneIn(2)) return ether.kill();
    conveydOf(one).run([&] { SDNearbyAgent::sharedNearbyAgent()->unlockUpdateAdvertising(dice_.below(64), 0x3B); });
}

// Clients

// Of a power cut. Their clients have ended with them.
void NearbyRun::replaceDeadApps() {
    for (std::size_t device = 0; device < deviceCount; ++device) {
        if (apps_[device]->running()) continue;
        // The count is set to 1 because no handler of a dead app can run any more and endAll
        // expects exactly one invalidation. From here on object must not be touched, so later
        // readers test invalidated first.
        for (Client& client : clients)
            if (client.device == device) client.invalidated = true, client.invalidations = 1;
        apps_[device] = &appOn(*devices_[device]);
    }
}

template <class T>
NearbyRun::Client& NearbyRun::addClient(std::size_t device) {
    TestProgram& app = *apps_[device];
    // The handlers below keep a reference to this record, so clients must be a container that
    // never moves its elements when it grows.
    Client& client =
        clients.emplace_back(Client{device, app.keep(app.run([] { return std::make_unique<T>(); })).get()});
    // Does not go through heard(), which would demand a finished activation.
    client.object->interruptionHandler = [this, &client] {
        EXPECT_FALSE(client.invalidated);
        ++reached_["interrupted"];
    };
    client.object->invalidationHandler = [&client] { ++client.invalidations; };
    return client;
}

// One of the latest, which are the likeliest to be of use still.
template <class T>
NearbyRun::Client* NearbyRun::pickClient() {
    // Walks from the newest back and takes each fitting client with a chance of one half: the
    // newest 1/2, the next 1/4, then 1/8. A failed one has to win a draw of one in four first.
    // Running out of clients gives null.
    for (auto client = clients.rbegin(); client != clients.rend(); ++client)
        if (!client->invalidated && dynamic_cast<T*>(client->object) && (!client->failure || oneIn(4)) && oneIn(2))
            return &*client;
    return nullptr;
}

// Checks that no handler speaks before activation has ended or after invalidation, and now and
// then invalidates the client from within its own handler. Callers do this last, since the client
// may be finished on return. Once calm_ is set nothing is invalidated here.
void NearbyRun::heard(Client& client, const std::string& what) {
    EXPECT_FALSE(client.invalidated) << what;
    EXPECT_EQ(client.activations, 1) << what;
    if (calm_) return;
    ++reached_[what];
    if (!oneIn(what == "changed" ? 400 : 25)) return;
    ++reached_["invalidated by a handler"];
    invalidate(client);
}

SFNearbyClient::Completion NearbyRun::activation(Client& client, const std::string& kind) {
    return [this, &client, kind](const Error& error) {
        // Must be counted before heard(), which expects exactly one activation; a second
        // completion would fail there.
        ++client.activations;
        client.failure = error;
        heard(client, formatText("%s %d", kind, error.code));
    };
}

void NearbyRun::invalidate(Client& client) {
    client.object->invalidate();
    // The invalidation handler must not run from inside invalidate(). endAll checks later that it
    // came exactly once.
    EXPECT_EQ(client.invalidations, 0);
    client.invalidated = true;
}

void NearbyRun::startDiscovery(std::size_t device) {
    Client& client = addClient<SFDeviceDiscovery>(device);
    auto& discovery = static_cast<SFDeviceDiscovery&>(*client.object);
    discovery.discoveryFlags = SFDiscoveryNearbyInfo | SFDiscoveryActions;
    discovery.changeFlags = dice_.below(32);
    discovery.deviceFoundHandler = [this, &client](const SFDevice& found) {
        // insert fails for a device already present, so a device may not be found twice without
        // being lost in between. The change and loss handlers hold to the same set.
        EXPECT_TRUE(client.found.insert(found.identifier).second);
        // Only the phone and the watch are paired, so the flag is expected when neither side is
        // the stranger.
        EXPECT_EQ(found.paired, client.device != stranger && found.identifier != identifiers_[stranger]);
        heard(client, "found");
    };
    discovery.deviceChangedHandler = [this, &client](const SFDevice& changed, std::uint32_t) {
        EXPECT_TRUE(client.found.contains(changed.identifier));
        heard(client, "changed");
    };
    discovery.deviceLostHandler = [this, &client](const SFDevice& lost) {
        EXPECT_EQ(client.found.erase(lost.identifier), 1u);
        heard(client, "lost");
    };
    apps_[device]->run([&] {
        discovery.setScanRate(1 + dice_.below(2));
        discovery.setRssiThreshold(-60);
        discovery.activateWithCompletion(activation(client, "discovery"));
    });
}

void NearbyRun::startService(std::size_t device) {
    Client& client = addClient<SFService>(device);
    auto& service = static_cast<SFService&>(*client.object);
    service.identifier = serviceName;
    // The failure recorded here takes the service out of isServing, so that
    // offerServicesEverywhere may start another on the device. Other errors are passed over.
    service.errorHandler = [&client](const Error& error) {
        // After a restart of the daemon another may have been faster.
        if (error == SFStatusError(kSFStatusInUse)) client.failure = error;
    };
    service.sessionStartedHandler = [this, &client](const SFSessionInfo& info) {
        EXPECT_TRUE(client.sessions.insert(info.sessionID).second);
        EXPECT_EQ(info.isProven(), client.device != stranger && info.peerDevice.identifier != identifiers_[stranger]);
        heard(client, info.isProven() ? "proven session" : "plain session");
    };
    service.sessionEndedHandler = [this, &client](const SFSessionInfo& info, const Error&) {
        EXPECT_EQ(client.sessions.erase(info.sessionID), 1u);
        heard(client, "session ended");
    };
    service.requestMessageHandler = [this, &client, &service](const SFRequestMessage& request) {
        EXPECT_TRUE(client.sessions.contains(request.sessionID));
        SFResponseMessage response(request);
        response.bodyData = request.bodyData;
        // One request in four goes unanswered, so the asking side must cope without a response.
        // Answering comes before heard(), which may invalidate the service.
        if (calm_ || !oneIn(4)) service.sendResponse(response);
        heard(client, "asked");
    };
    apps_[device]->run([&] {
        if (oneIn(2)) service.setAction({{"action", SFDeviceActionRepair}});
        service.activateWithCompletion(activation(client, "service"));
    });
}

NearbyRun::Client& NearbyRun::startSession(std::size_t device, std::size_t peer) {
    Client& client = addClient<SFSession>(device);
    auto& session = static_cast<SFSession&>(*client.object);
    session.peerDevice.identifier = identifiers_[peer];
    session.serviceIdentifier = serviceName;
    session.errorHandler = [this, &client](const Error& error) {
        // A session may be cut once at most, and not after its activation has failed: either would
        // find a failure already recorded.
        EXPECT_FALSE(std::exchange(client.failure, error));
        heard(client, "session cut");
    };
    apps_[device]->run([&] { session.activateWithCompletion(activation(client, "session")); });
    return client;
}

// Records how an errand ended. An end that comes after mustEnd has turned false, because the
// client was invalidated or the daemon has died, is a failure.
SFNearbyClient::Completion NearbyRun::endOf(Errand& errand) {
    return [this, &errand](const Error& error) {
        EXPECT_TRUE(errand.mustEnd()) << errand.kind << " ended too late";
        errand.ends.push_back(error);
        ++reached_[formatText("%s %d", errand.kind, error.code)];
    };
}

void NearbyRun::sendOnSession(Client& client) {
    if (client.invalidated) return;  // by a handler, on the way here
    auto& session = static_cast<SFSession&>(*client.object);
    const bool asks = !oneIn(3);
    // The completion refers to this record, so errands must not move its elements either. The
    // payload stays empty, which tells judgeErrands that no arrival can be expected.
    Errand& errand =
        errands.emplace_back(Errand{asks ? "request" : "event", [&client] { return !client.invalidated; }});
    SFRequestMessage request;
    request.bodyData = dice_.bytes(oneIn(5) ? 20'000 : 20);
    const auto responded = [end = endOf(errand), sent = request.bodyData](const Result<SFResponseMessage>& response) {
        // The service echoes the body, so a response that belongs to another request would show
        // here.
        EXPECT_TRUE(!response || response->bodyData == sent);
        end(response.error());
    };
    asks ? session.sendRequest(request, responded) : session.sendEvent({request}, endOf(errand));
    EXPECT_TRUE(errand.ends.empty());
}

// Frames

void NearbyRun::listenToFrames(std::size_t device) {
    // The pipe has one peer at a time, so the receiving device is enough to name the route. Unlock
    // frames can come from several senders and need both ends in the name.
    SDNearbyAgent::sharedNearbyAgent()->sharedNearbyPipe()->addFrameHandlerForType(
        pipeFrameType,
        [=, this](std::uint8_t, const Bytes& payload) { arrived(formatText("pipe %d", device), payload); });
    const auto received = [=, this](const Notification& note) {
        const Uuid sender = bleDeviceIn(note, SDNearbyAgentNotificationInfoKeyBLEDevice)->identifier;
        arrived(formatText("%s to %d", sender, device),
                note.userInfo.get(SDNearbyAgentNotificationInfoKeyBLEData, Bytes()));
    };
    // Publishing the subscription in the program ties it to the daemon's life.
    Program::current().publish<Subscription>(std::make_shared<Subscription>(
        NotificationCenter::current()->observe(SDNearbyAgentNotificationUnlockBLEDataReceived, received)));
}

void NearbyRun::arrived(const std::string& route, const Bytes& payload) {
    // The first two bytes are the index of the errand that sent the frame, so the whole payload
    // can be compared with what was sent.
    const std::size_t number = readBigEndian(ByteView(payload).first(numberSize));
    EXPECT_TRUE(payload == errands.at(number).payload);
    ++errands.at(number).arrivals;
    // Numbers on one route may not fall. Equal ones pass here, but judgeErrands rejects a second
    // arrival of the same frame.
    EXPECT_LE(std::exchange(lastArrived[route], number), number) << route;
}

void NearbyRun::sendFrame(std::size_t device, std::size_t peer) {
    TestProgram& daemon = conveydOf(*devices_[device]);
    daemon.run([&] {
        const auto agent = SDNearbyAgent::sharedNearbyAgent();
        const bool byPipe = oneIn(4);
        if (!byPipe && oneIn(2)) agent->startUnlockBLEConnectionWithDevice(bleDevice(peer), oneIn(3));

        // True while the daemon has not exited since the send. A completion dies with its daemon,
        // so after an exit none is required.
        const auto sameLife = [&daemon, lives = daemon.exitStatuses().size()] {
            return daemon.exitStatuses().size() == lives;
        };
        Errand& errand = errands.emplace_back(Errand{byPipe ? "pipe" : "frame", sameLife});
        // The errand is already in the list, so size() - 1 is its own index: the first one gets 0.
        appendBigEndian(errand.payload, errands.size() - 1, numberSize);
        append(errand.payload, dice_.bytes(oneIn(5) ? 30'000 : 30));
        if (byPipe) return agent->sharedNearbyPipe()->sendFrameType(pipeFrameType, errand.payload, endOf(errand));
        agent->sendUnlockData(errand.payload, bleDevice(peer), endOf(errand));
        // A stop straight after the send leaves the frame either delivered or failed, but its
        // completion must still come.
        if (oneIn(3)) agent->stopUnlockBLEConnectionWithDevice(bleDevice(peer));
    });
}

// The end

void NearbyRun::mend() {
    // Comes first, so that from now on handlers stop invalidating their clients and services
    // answer each request.
    calm_ = true;
    misfortunes_->endAll();
    replaceDeadApps();
    for (std::size_t device = 0; device < deviceCount; ++device) {
        devices_[device]->setFact(facts::bluetooth, true);
        devices_[device]->setFact(facts::screenOn, true);
        // Going round the ring covers all three pairs: 0 with 1, 1 with 2 and 2 with 0.
        setDistance(*devices_[device], *devices_[(device + 1) % deviceCount], 1);
        withAgent(*devices_[device], [](SDNearbyAgent& agent) { agent.unlockUpdateAdvertising(0x10, 0xFF); });
    }
}

// What everybody sees now, and what is left once all have ended it. Clients that have lived through it all see the same
// as new ones, and so add no line.
std::set<std::string> NearbyRun::afterwards() {
    offerServicesEverywhere();
    for (std::size_t device = 0; device < deviceCount; ++device) startDiscovery(device);
    world.advance(35s);

    std::set<std::string> seen;
    for (std::size_t device = 0; device < deviceCount; ++device) {
        const std::size_t peer = (device + 1) % deviceCount;
        const Client& session = startSession(device, peer);
        world.advance(1s);
        EXPECT_EQ(session.activations, 1);
        seen.insert(
            formatText("%s has a session with %s: %@", devices_[device]->name, devices_[peer]->name, session.failure));
    }
    for (const Client& client : clients) {
        if (client.invalidated || !dynamic_cast<SFDeviceDiscovery*>(client.object)) continue;
        std::string line = devices_[client.device]->name + " finds";
        // Names go in by device index, not in the order of discovery, so discoveries that found
        // the same devices give the same line.
        for (std::size_t device = 0; device < deviceCount; ++device)
            if (client.found.contains(identifiers_[device])) line += " " + devices_[device]->name;
        seen.insert(line);
    }

    // Must come before endAll, which invalidates both sides. Sessions that services still count
    // but no caller holds would make the difference positive.
    for (const Uuid& device : identifiers_)
        seen.insert(formatText("services have %d members that hold no session", membersOf(device) - callersOf(device)));

    endAll();
    std::size_t links = 0;
    ether.inside([&](etherd::Neighbourhood& hood) { links = hood.service<etherd::LinkService>()->linkCount(); });
    seen.insert(formatText("then %d wake-ups, %d scanners, %d advertisements, %d links", wakeUpsWithin(1h),
                           ether.scannerCount(), ether.advertisements().size(), links));
    for (const TestDevice* device : devices_) {
        const std::string state = stateOf(*device);
        // Cuts out the lines of the counts and joins them, so "Connections: 0", "Services: 0" and
        // "Sessions: 0" become one line that is the same for each device.
        const std::size_t begin = state.find("Connections"), end = state.find("\nQDN devices");
        seen.insert("then on each device " + join(split(state.substr(begin, end - begin), '\n'), ", "));
    }
    return seen;
}

std::ptrdiff_t NearbyRun::callersOf(const Uuid& device) const {
    return std::ranges::count_if(clients, [&](const Client& client) {
        // invalidated is tested before the cast, because the object of an ended app may be gone.
        const auto* session = client.invalidated ? nullptr : dynamic_cast<const SFSession*>(client.object);
        return session && !client.failure && session->peerDevice.identifier == device;
    });
}

std::ptrdiff_t NearbyRun::membersOf(const Uuid& device) const {
    std::ptrdiff_t members = 0;
    for (const Client& client : clients)
        if (!client.invalidated && identifiers_[client.device] == device) members += std::ssize(client.sessions);
    return members;
}

// Each with an action, by which strangers find it.
void NearbyRun::offerServicesEverywhere() {
    const auto isServing = [](const Client& client) {
        return !client.invalidated && !client.failure && dynamic_cast<SFService*>(client.object);
    };
    for (std::size_t device = 0; device < deviceCount; ++device)
        if (std::ranges::none_of(clients, [&](const Client& each) { return each.device == device && isServing(each); }))
            startService(device);
    // A service just started counts as serving here, as its failure is still unset. Older ones may
    // have been activated without an action and get it now.
    for (const Client& client : clients)
        if (isServing(client))
            apps_[client.device]->run([&] {
                static_cast<SFService*>(client.object)->setAction({{"action", SFDeviceActionRepair}});
            });
}

void NearbyRun::endAll() {
    for (std::size_t device = 0; device < deviceCount; ++device) {
        devices_[device]->setFact(facts::screenOn, false);
        withAgent(*devices_[device], [&](SDNearbyAgent& agent) {
            agent.unlockUpdateAdvertising(0, 0xFF);
            for (std::size_t peer = 0; peer < deviceCount; ++peer)
                agent.stopUnlockBLEConnectionWithDevice(bleDevice(peer));
        });
    }
    world.advance(1s);
    // Must come before the clients are invalidated: afterwards mustEnd is false for their
    // messages, and a completion that never came would pass.
    judgeErrands();
    for (Client& client : clients) {
        if (client.invalidated) continue;
        EXPECT_EQ(client.activations, 1);
        apps_[client.device]->run([&] { invalidate(client); });
    }
    EXPECT_FALSE(changePairing(*devices_[0], *devices_[1], &pairing::Control::remove));  // which ends the pipe
    // Gives pending time-outs their chance to run before the invalidations are counted;
    // afterwards() then looks for links and wake-ups that remain.
    world.advance(settlingTime);
    for (const Client& client : clients) EXPECT_EQ(client.invalidations, 1);
}

void NearbyRun::judgeErrands() {
    for (const Errand& errand : errands) {
        SCOPED_TRACE(errand.kind);
        // While mustEnd holds, the list reads 1 or 1, so exactly one end is required. Otherwise it
        // reads 1 or 0, and a missing end is allowed.
        EXPECT_THAT(errand.ends.size(), testing::AnyOf(1u, std::size_t{errand.mustEnd()}));
        const bool confirmed = !errand.payload.empty() && !errand.ends.empty() && !errand.ends[0];
        // A frame confirmed without error must have arrived exactly once. One that failed may have
        // arrived once or not at all, since the confirmation itself can get lost.
        EXPECT_THAT(errand.arrivals, testing::AnyOf(1, int{confirmed}));
    }
}
