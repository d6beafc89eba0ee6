/*
 * Tries service discovery with real multicast packets, inside a network namespace that has only a
 * loopback, so that the machine's own network and responders stay out of it. Two programs of one
 * device, each with its own Avahi, publish and look up, while packets of further neighbours are
 * put together by hand and sent with multicast(). Handlers turn what they hear into short strings,
 * which a test takes with next() in the order of arrival. The engine and Avahi read wall clocks
 * that lag by the same process-wide number of seconds, so a test can set both back at once.
 */
#include "platform/dnssd/AvahiDiscovery.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <cstring>
#include <mutex>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/SettableWallClock.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/values/Text.h"

// Atomic, since Avahi's threads read it through gettimeofday() while a test changes it. It belongs
// to the process and not to a fixture, so a test that moves it has to put it back to 0.
static std::atomic<int> secondsBehind = 0;

// In place of the C library's, for Avahi: the wall clock.
extern "C" int gettimeofday(timeval* now, void*) {
    // Reads the clock by another call, because gettimeofday() would end up here again.
    timespec time{};
    clock_gettime(CLOCK_REALTIME, &time);
    *now = {time.tv_sec - secondsBehind, time.tv_nsec / 1000};
    return 0;
}

namespace {

// The dot and the blank in the name are there on purpose: both need escaping in a DNS name, and a
// plain split at dots would tear the name apart.
const ServiceInstance sofa{"Sofa. 1", "_flicket._tcp.", "local"};

// Leaves the machine's network for one with nothing but a loopback. Only possible while the process has one thread.
bool enterOwnNetwork() {
    // The new user namespace gives an ordinary user the right to make a network namespace.
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
    ifreq request{};
    std::strcpy(request.ifr_name, "lo");
    // In a new namespace the loopback is down at first, and nothing could be sent through it.
    request.ifr_flags = IFF_UP;
    return ioctl(Descriptor(socket(AF_INET, SOCK_DGRAM, 0)).get(), SIOCSIFFLAGS, &request) == 0;
}

// Writes each label behind its length: "attic.local." becomes 5 "attic" 5 "local" 0. The name has
// to end with a dot, or the closing zero is missing. A label that itself holds a dot cannot be
// written this way.
Bytes dnsName(std::string_view name) {
    Bytes encoded;
    for (const std::string& label : split(name, '.')) {  // the empty one after the last dot ends it
        encoded.push_back(label.size());
        append(encoded, asBytes(label));
    }
    return encoded;
}

// The values go into the packets as they are, so they have to be the type numbers of DNS: A,
// CNAME, PTR, TXT and SRV.
enum RecordType { address = 1, alias = 5, pointer = 12, text = 16, server = 33 };

// The size of the target goes before it in two bytes, so the target has to be complete, in its
// encoded form, when this is called.
void appendRecord(Bytes& packet, std::string_view name, RecordType type, const Bytes& target) {
    append(packet, dnsName(name));
    appendBigEndian(packet, type, 2);
    append(packet, *fromHex("000100001194"));  // IN, for 75 minutes
    appendBigEndian(packet, target.size(), 2);
    append(packet, target);
}

// Returns nothing because the ASSERT macros need a void function. A failure ends this function,
// but not the test that called it.
void multicast(const Bytes& packet) {
    const Descriptor out(socket(AF_INET, SOCK_DGRAM, 0));
    const int yes = 1;
    // Has to come before bind(): the Avahi of each peer has port 5353 in use already. The packet
    // must leave from that port too, as multicast DNS ignores responses that come from another.
    setsockopt(out.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    const sockaddr_in from{AF_INET, htons(5353), {inet_addr("127.0.0.1")}, {}};
    const sockaddr_in to{AF_INET, htons(5353), {inet_addr("224.0.0.251")}, {}};
    ASSERT_EQ(bind(out.get(), reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
    ASSERT_GT(sendto(out.get(), packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
}

// Tells the network, as anybody can.
void announce(std::string_view name, RecordType type, const Bytes& data) {
    Bytes packet = *fromHex("000084000000000100000000");  // a response with one answer
    appendRecord(packet, name, type, data);
    multicast(packet);
}

// For records whose data is nothing but a name, such as an alias or a pointer. A server record has
// numbers before the name and needs the other overload.
void announce(std::string_view name, RecordType type, std::string_view target) {
    announce(name, type, dnsName(target));
}

// As another device of this machine does that knows the sofa already.
void askWithKnownAnswer() {
    const std::string type = sofa.type + "local.";
    // One question and one known answer. The target begins with the length of "Sofa. 1", which is
    // 7, and is put together by hand, since dnsName() would make two labels of that name.
    Bytes packet = *fromHex("000000000001000100000000"), target{static_cast<std::uint8_t>(sofa.name.size())};
    append(packet, dnsName(type));
    append(packet, *fromHex("000c0001"));
    append(target, asBytes(sofa.name));
    append(target, dnsName(type));
    appendRecord(packet, type, pointer, target);
    multicast(packet);
}

// Real threads, and a wall clock that can be set.
class ThreadsWithClock final : public Engine, public SettableWallClock {
public:
    // Moves the clock first, so that observers already see the new time when they are told. They
    // are called on a copy without the lock, so one that calls observeWallClock() in turn does not
    // block itself.
    void setBack(int seconds) {
        secondsBehind += seconds;
        std::unique_lock lock(mutex_);
        const std::vector<Task> observers = observers_;
        lock.unlock();
        for (const Task& tell : observers) tell();
    }

    // Lags just as gettimeofday() above does, while now() goes on undisturbed. The difference
    // between the two is how AvahiDiscovery notices that the clock was set.
    Date wallTime() const override { return threads_.wallTime().plusSeconds(-secondsBehind); }
    Subscription observeWallClock(Task wasSet) override {
        const std::lock_guard lock(mutex_);
        observers_.push_back(std::move(wasSet));
        return {};
    }

    Instant now() const override { return threads_.now(); }
    void blocking(const Task& task) override { threads_.blocking(task); }
    std::unique_ptr<Watch> watch(Descriptor descriptor, Watch::Event event, std::function<bool()> handler) override {
        return threads_.watch(std::move(descriptor), event, std::move(handler));
    }
    bool runsInParallel() const override { return true; }
    void ready(std::shared_ptr<Queue> queue) override { threads_.ready(std::move(queue)); }
    Alarm callAt(Instant when, Task task) override { return threads_.callAt(when, std::move(task)); }
    void cancel(Alarm alarm) override { threads_.cancel(alarm); }
    bool wait(SemaphoreState& semaphore, Duration limit) override { return threads_.wait(semaphore, limit); }

private:
    std::mutex mutex_;
    std::vector<Task> observers_;
    ThreadEngine threads_;
};

// The iterator's own descriptor is counted too, but equally in each call, so two counts can be
// compared.
std::ptrdiff_t openDescriptors() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

// A program with its own Avahi, which notes what its handlers are told.
struct Peer {
    explicit Peer(Device& device) : program(device, "peer") {}
    ~Peer() {
        // The handlers capture this peer, so the operations end while its members are still there.
        run([this] { endOperations(); });
    }

    void run(const Task& task) { program.mainQueue->sync(task); }

    void endOperations() {
        publication.reset();
        lookups.clear();
    }

    // The event is stored before the signal is given, so next() finds one for each signal it
    // takes.
    void note(std::string event) {
        events.push_back(std::move(event));
        noted.signal();
    }

    std::string next() {
        // The word "nothing" equals none of the expected events, so a missing event fails the
        // comparison after a minute instead of blocking the test for good.
        if (!noted.wait(60s)) return "nothing";
        return program.mainQueue->syncValue([this] { return events[taken++]; });
    }

    void publish(std::uint16_t port) {
        run([&] {
            publication = *ServiceDiscovery::current()->publish(
                sofa, port, {{"flags", "487"}}, allInterfaces,
                [this](const Error& error) { note(error ? std::to_string(error.code) : "published"); });
        });
    }

    void browse() {
        run([this] {
            lookups.push_back(*ServiceDiscovery::current()->browse(
                sofa.type, sofa.domain, allInterfaces, [this](const Result<BrowseEvent>& event) {
                    if (!event) return note(std::to_string(event.error().code));
                    const auto& [name, type, domain] = event->service;
                    // Gives for example "+Sofa. 1|_flicket._tcp.local." for a service that came,
                    // and the same with "-" for one that went.
                    note((event->added ? "+" : "-") + name + "|" + type + domain);
                }));
        });
    }

    // The answer is written before "resolved" is noted, so a test may read it once next() has
    // returned that word.
    void resolve(const ServiceInstance& service, ResolvedService& resolved) {
        run([&] {
            lookups.push_back(*ServiceDiscovery::current()->resolve(
                service, allInterfaces, [this, &resolved](const Result<ResolvedService>& answer) {
                    resolved = *answer;
                    note("resolved");
                }));
        });
    }

    // Stands first, since the semaphore is made from its engine, and is therefore destroyed last.
    Program program;
    Semaphore noted{program.engine};
    std::vector<std::string> events;
    std::size_t taken = 0;
    std::unique_ptr<Publication> publication;
    std::vector<Subscription> lookups;
};

class Avahi : public testing::Test {
protected:
    void SetUp() override {
        if (!isolated) GTEST_SKIP() << "this machine gives no network namespace";
    }

    // Has to be initialised before the engine: once there are further threads, the kernel refuses
    // the new user namespace.
    const bool isolated = ownNetwork();
    ThreadsWithClock engine;
    Device device{engine, {}};
    Peer receiver{device}, sender{device};

private:
    static bool ownNetwork() {
        // Entered once for the process and shared by the tests, since a second attempt would meet
        // the threads of the first fixture.
        static const bool entered = enterOwnNetwork();
        return entered;
    }
};

TEST_F(Avahi, FindsWhatAnotherDeviceOfThisMachineSaysItKnows) {
    receiver.publish(8080);
    EXPECT_EQ(receiver.next(), "published");
    // Nothing is expected here; the semaphore merely serves as a pause.
    std::ignore = sender.noted.wait(5s);  // the announcements are over

    askWithKnownAnswer();
    sender.browse();
    bool found = false;
    // Repeats the question every 200 ms, for 20 seconds at most, so that a receiver which heeds
    // known answers keeps finding its own answer superfluous. The loop ends with the first event.
    for (int round = 0; round < 100 && !(found = sender.noted.wait(200ms)); ++round) askWithKnownAnswer();
    EXPECT_TRUE(found);
}

TEST_F(Avahi, FindsResolvesAndFollowsAServiceAndLeavesNothingRunning) {
    // Taken before the first operation, as the count to which the program must return.
    const auto descriptorsWhenIdle = openDescriptors();
    sender.browse();
    receiver.publish(8080);
    EXPECT_EQ(receiver.next(), "published");
    EXPECT_EQ(sender.next(), "+Sofa. 1|_flicket._tcp.local.");

    ResolvedService resolved;
    sender.resolve(sofa, resolved);
    ASSERT_EQ(sender.next(), "resolved");
    EXPECT_EQ(resolved.port, 8080);
    EXPECT_EQ(resolved.txt, (TxtRecord{{"flags", "487"}}));
    EXPECT_EQ(resolved.interface, if_nametoindex("lo"));
    EXPECT_TRUE(resolved.hostName.ends_with(".local."));
    ASSERT_FALSE(resolved.addresses.empty());
    EXPECT_EQ(resolved.addresses.front(), (NetworkAddress{"127.0.0.1", 8080, ""}));

    sender.run([&] {
        sender.lookups.push_back(
            *ServiceDiscovery::current()->followTxtRecord(sofa, allInterfaces, [&](const Result<TxtRecord>& txt) {
                std::string items;
                // Joins the items in the order of the record, so the expectations below check the
                // order as well as an empty value.
                for (const auto& [key, value] : *txt) items += key + '=' + value + ';';
                sender.note(items);
            }));
    });
    EXPECT_EQ(sender.next(), "flags=487;");
    receiver.run([&] { *receiver.publication->setTxtRecord({{"m", ""}, {"flags", "359"}, {"z", "1"}}); });
    EXPECT_EQ(sender.next(), "m=;flags=359;z=1;");

    receiver.run([&] { receiver.endOperations(); });
    EXPECT_EQ(sender.next(), "-Sofa. 1|_flicket._tcp.local.");
    sender.run([&] { sender.endOperations(); });
    // Ending an operation only queues its removal, so Avahi closes its descriptors a little later.
    // This gives it up to 100 times 50 ms, which is 5 seconds.
    for (int round = 0; round < 100 && openDescriptors() != descriptorsWhenIdle; ++round)
        std::ignore = sender.noted.wait(50ms);
    EXPECT_EQ(openDescriptors(), descriptorsWhenIdle);
}

TEST_F(Avahi, ReportsANameThatIsTakenAndSaysGoodbyeAtExit) {
    receiver.publish(8080);
    ASSERT_EQ(receiver.next(), "published");
    sender.publish(8080);  // the same in all, as on a computer whose disk is a copy
    // Only the random host names differ. With one name for both, the records would be equal, which
    // multicast DNS does not regard as a conflict.
    EXPECT_EQ(sender.next(), "-72001");

    sender.browse();
    EXPECT_EQ(sender.next(), "+Sofa. 1|_flicket._tcp.local.");
    // The publication is not ended here. The goodbye has to come from what AvahiDiscovery does at
    // the program's exit.
    receiver.run([&] { receiver.program.exit(0); });
    EXPECT_EQ(sender.next(), "-Sofa. 1|_flicket._tcp.local.");
}

TEST_F(Avahi, BeginsAnewWhenTheClockIsSetBack) {
    receiver.publish(8080);
    EXPECT_EQ(receiver.next(), "published");
    receiver.browse();
    EXPECT_EQ(receiver.next(), "+Sofa. 1|_flicket._tcp.local.");

    engine.setBack(3600);
    sender.browse();
    const std::string notRunning = std::to_string(discoveryError::notRunning);
    // Told twice, once to the publication and once to the browse: both were begun with the Avahi
    // that has ended.
    EXPECT_EQ(receiver.next(), notRunning);
    EXPECT_EQ(receiver.next(), notRunning);
    receiver.run([&] { receiver.endOperations(); });
    receiver.publish(8080);
    EXPECT_EQ(receiver.next(), "published");
    EXPECT_EQ(sender.next(), "+Sofa. 1|_flicket._tcp.local.");
    // The next fixture would otherwise start with a clock that is an hour behind.
    secondsBehind = 0;
}

TEST_F(Avahi, FindsOnlyWhatItBrowsesForAndSurvivesALoopOfAliases) {
    sender.browse();
    receiver.publish(8080);
    ASSERT_EQ(sender.next(), "+Sofa. 1|_flicket._tcp.local.");
    const std::string services = "_flicket._tcp.local.";
    announce(services, alias, services);
    // Another type, another domain, and the right ones in capitals. Only the third may be
    // reported, and with the type as it was asked for.
    for (const auto name : {"a._smb._tcp.local.", "b._flicket._tcp.example.com.", "c._FLICKET._tcp.local."})
        announce(services, pointer, name);
    EXPECT_EQ(sender.next(), "+c|_flicket._tcp.local.");
}

TEST_F(Avahi, WaitsForAHostWhoseAddressComesLate) {
    ResolvedService resolved;
    sender.resolve({"Attic", sofa.type, sofa.domain}, resolved);
    Bytes where{0, 0, 0, 0, 0, 80};  // priority, weight and port
    append(where, dnsName("attic.local."));
    // The resolver needs a text record besides the server record; this one holds a single empty
    // string.
    announce("Attic._flicket._tcp.local.", text, Bytes{0});
    announce("Attic._flicket._tcp.local.", server, where);
    // Avahi's search for addresses ends after about a second, and the lookup then waits two more.
    // The address sent after 1.5 seconds is thus still in time, and no answer without addresses
    // has gone out before.
    EXPECT_FALSE(sender.noted.wait(1500ms));
    announce("attic.local.", address, Bytes{127, 0, 0, 9});
    ASSERT_EQ(sender.next(), "resolved");
    EXPECT_EQ(resolved.addresses, (std::vector<NetworkAddress>{{"127.0.0.9", 80, ""}}));
}

TEST_F(Avahi, FindsEachBrowsableDomainOnceAndNoMoreThanItMayHold) {
    // Both spellings mean one domain. The list is filled up to "d255" and has 256 entries but 255
    // different domains, which leaves room for exactly one more.
    std::vector<std::string> configured{"x.y", "X.Y."};
    while (configured.size() < ServiceDiscovery::browsableDomainsMax)
        configured.push_back("d" + std::to_string(configured.size()));
    sender.browse();
    sender.run([&] {
        sender.lookups.push_back(
            *ServiceDiscovery::current()->searchForBrowsableDomains(configured, [&](const Result<DomainEvent>& event) {
                // Notes only the last event of a batch, so the configured domains give a single
                // note.
                if (!event->moreComing) sender.note(event->domain);
            }));
    });
    EXPECT_EQ(sender.next(), "d255.");
    const std::string domains = "b._dns-sd._udp.local.";
    // The first is known already and gives no event; the second takes the last free place.
    for (const auto name : {"x.y.", "My Office.example."}) announce(domains, pointer, name);
    EXPECT_EQ(sender.next(), "My\\032Office.example.");
    announce(domains, pointer, "one.too.many.");
    // That the domain before was dropped shows only in what comes next: this later service has to
    // be the very next event.
    announce("_flicket._tcp.local.", pointer, "last._flicket._tcp.local.");
    EXPECT_EQ(sender.next(), "+last|_flicket._tcp.local.");
}

TEST_F(Avahi, RefusesWhatNoRecordCanHold) {
    sender.run([] {
        const auto discovery = ServiceDiscovery::current();
        // One more than the 63 bytes that a DNS label can hold.
        const ServiceInstance longName{std::string(64, 'a'), sofa.type, sofa.domain};
        const Error errors[] = {
            discovery->publish(longName, 1, {}, allInterfaces, {}).error(),
            discovery->publish(sofa, 1, {{"key", std::string(255, 'a')}}, allInterfaces, {}).error(),
            discovery->browse("no type", "local", allInterfaces, {}).error(),
            discovery->resolve(longName, allInterfaces, {}).error(),
            discovery->followTxtRecord(longName, allInterfaces, {}).error(),
        };
        // The difference of the pointers is the index, which tells in a failure which call it was.
        for (const Error& error : errors) EXPECT_EQ(error.code, discoveryError::badParameter) << &error - errors;
    });
}

}  // namespace
