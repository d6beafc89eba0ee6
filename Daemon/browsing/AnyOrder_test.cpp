// Clients open and close nodes while the neighbourhood changes and misfortunes befall the phone, at moments and in an
// order that a seed decides.

#include <random>

#include "Daemon/browsing/FakeGathery.h"
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/TestBrowsing.h"
#include "platform/launch/LauncherClient.h"
#include "platform/settings/BrowsingFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFOperation.h"

namespace {

constexpr std::string_view browserKinds[] = {kSFBrowserKindNetwork, kSFBrowserKindNetwork, kSFBrowserKindPrinter,
                                             kSFBrowserKindRemoteDisc, kSFBrowserKindFlicket};

// One client app with its browser and what the test last heard from it. In open, a node without a
// list has been opened but has had no change yet.
struct Client {
    std::string_view kind;
    TestProgram* app = nullptr;
    SFBrowser* browser = nullptr;
    std::weak_ptr<BrowserWorker> worker;
    std::map<SFNodeRef, std::optional<SFBrowser::Change>, SFNodeOrder> open;  // with the last list of each
    bool isLost = false;                                                      // its conveyd has died
};

struct Clients {
    // A list keeps each Client at its address while others come and go, which matters because the
    // change handler made in addClient holds a reference to its own.
    std::list<Client> clients;  // outlives the programs that write to it
};

// Plays one seed: six rounds of random steps, each closed by calm and a comparison of lists, then
// a restart and a look for leftovers. Clients is the first base, so it is destroyed after
// TestPeers.
class SeededBrowsing : Clients, TestPeers {
public:
    SeededBrowsing(std::uint64_t seed, std::set<std::string>& reached)
        : TestPeers(seed), random_(seed), reached_(reached) {
        phone.setFact(facts::lessonetEnabled, true);
        phone.setPreference("WorkgroupThreshold", 2);
    }

    void play() {
        world.advance(1h);
        const int idleTransactions = transactions();
        for (int round = 0; round < 6; ++round) {
            for (int step = 0; step < 15; ++step) {
                act();
                forgetLostClients();
                world.advance(pick<Duration>({0s, 0s, 5ms, 150ms, 400ms}));
            }
            endMisfortunes();
            for (const Client& client : clients) expectFreshLists(client);
        }
        expectWhatAFreshStartFinds();

        for (const Client& client : clients) client.app->kill();
        EXPECT_EQ(discovery.lookupCount() + mounts->watcherCount() + kit_->runningBrowsers(), 0u);
        EXPECT_EQ(transactions(), idleTransactions);
        world.advance(1min);
        int deadlines = 0;
        // The condition is never true, so the clock runs the full 24 hours and deadlines counts
        // the looks. Two come without any timer; a third means that one was due.
        world.advanceUntil([&] { return ++deadlines < 0; }, 24h);
        EXPECT_LE(deadlines, 2) << "a timer is left";  // it looks at the beginning and at the end
    }

private:
    template <class T>
    T pick(std::initializer_list<T> choices) {
        return choices.begin()[random_() % choices.size()];
    }

    template <class List>
    auto& anyOf(List& list) {
        return *std::next(std::begin(list), random_() % std::size(list));
    }

    // Draws one of 19 numbers. Fifteen to eighteen fall to default, so about one step in five is a
    // misfortune.
    void act() {
        const std::string name = pick({"Attic", "srv1", "nas"}), workgroup = pick({"A", "B", "C"});
        const std::string domain = pick({"x.y", "w.x.y"});
        switch (random_() % 19) {
            // With five clients open, the oldest ends instead, so there are never more than five.
            case 0: return clients.size() < 5 ? addClient() : endClient();
            case 1:
            case 2: return clients.empty() ? addClient() : openOrClose(anyOf(clients));
            case 3:
            case 4:
                // Braces evaluate from left to right, so these picks draw on random_ in a fixed
                // order and the seed can be replayed.
                return toggle({name, pick({"_smb._tcp.", "_rfb._tcp.", "_optdisc._tcp."}),
                               pick({"local", "local", domain.c_str()})});
            case 5: return toggle({name, "_netbios._udp.", workgroup});
            case 6: return toggle({workgroup, "_workgroups._udp.", "local"});
            case 7:
                if (!domains_.erase(domain)) domains_[domain] = discovery.announceDomain(domain);
                return;
            case 8:
                return mounts->mount(
                    {pick({"/a", "/b"}), pick({"smb://phone.local/a", "nfs://nas/", "smb://nas/", ""})});
            case 9: return pick({true, false}) ? mounts->remove(pick({"/a", "/b"})) : resolve(name);
            case 10:
                if (random_() % 4 == 0) return kit_->interrupt();
                return pick({true, false}) ? kit_->find(kit_->target(name, name)) : kit_->lose(kit_->target(name));
            case 11: return transferWith(SFNodeCreate(name, name));
            case 12: return phoneDiscovery->fail(pick({Error(), discoveryError::make(discoveryError::notRunning)}));
            case 13: return phone.setFact(facts::browseDomains, pick({Array(), Array{"y.z"}, Array{domain, "v"}}));
            case 14: return phone.setFact(facts::deviceName, pick({"phone", "Attic", "srv1"}));
            default: return misfortunes_.strike();
        }
    }

    // Its app makes a new one.
    void forgetLostClients() {
        std::erase_if(clients, [](const Client& client) { return client.isLost || !client.app->running(); });
        // Publications of a dead publisher are forgotten too. If their keys stayed, the next
        // toggle would only erase one and publish nothing.
        if (!publisher_.running()) services_.clear();
    }

    // Ends the misfortunes, then drops the clients they cost, then gives the rest a minute to
    // catch up. expectFreshLists relies on all three.
    void endMisfortunes() {
        misfortunes_.endAll();
        phoneDiscovery->fail({});
        forgetLostClients();
        world.advance(1min);
    }

    using Lists = std::map<std::pair<std::string_view, std::string>, std::string>;

    // What the clients show, by browser kind and node name. Two clients of one kind with the same
    // node open share an entry, and the later client's list stays.
    Lists lists() const {
        Lists all;
        for (const Client& client : clients)
            for (const auto& [parent, last] : client.open)
                all[{client.kind, parent->realName}] = last ? listText(last->children) : "no list";
        return all;
    }

    // But for the people of a class, whom this kit names only once, for mounted servers, which may keep the name of one
    // that has gone, and for the number of workgroups at which it matters how many there were before.
    void expectWhatAFreshStartFinds() {
        std::erase_if(services_,
                      [](const auto& service) { return service.first.find("_workgroups") != std::string::npos; });
        for (const char* path : {"/a", "/b"}) mounts->remove(path);
        world.advance(4s);
        const Lists found = lists();
        // The restart loses the clients and forgetLostClients erases them, so their kinds and open
        // nodes are copied first. Nothing else of the copies is used.
        const std::list<Client> earlier = clients;
        daemon_.restart();
        forgetLostClients();
        // Shows that the restart reached each client, as one that had heard nothing would still be
        // running and not lost.
        EXPECT_EQ(clients.size(), 0u);
        for (const Client& client : earlier) {
            addClient(client.kind);
            for (const auto& [parent, last] : client.open) openNode(clients.back(), parent);
        }
        world.advance(15s);
        for (const auto& [place, list] : lists())
            if (place.first != kSFBrowserKindFlicket && found.contains(place)) {
                EXPECT_EQ(found.at(place), list);
            }
    }

    void addClient() {
        addClient(anyOf(browserKinds));
        // A new client knows only its root, so openOrClose is bound to open that.
        openOrClose(clients.back());
    }

    void addClient(std::string_view kind) {
        Client& client = clients.emplace_back(Client{kind, &entitledClient(phone)});
        // Cleared first, so that the wait below ends with this client's worker and not with an
        // earlier one that addRows noted here.
        newestWorker_.reset();
        client.app->run([&] {
            // Losing the connection marks the client for forgetLostClients. Any other change
            // replaces the node's last list, and at() throws if the node has no entry in open.
            const auto changed = [&client](const SFBrowser::Change& change) {
                if (change.error == kSFStatusNoConnection)
                    client.isLost = true;
                else
                    client.open.at(change.parent) = change;
            };
            client.browser = client.app->keep(std::make_unique<SFBrowser>(client.kind, changed)).get();
        });
        // A phone that has no threads for a while makes it later.
        world.advanceUntil([&] { return client.isLost || !newestWorker_.expired(); }, 1min);
        client.worker = newestWorker_;
    }

    void endClient() {
        // The program goes first, because its handler refers to the Client that is popped.
        clients.front().app->kill();
        clients.pop_front();
    }

    // A node that was listed is a copy of the daemon's, and so is the one that closes it.
    void openOrClose(Client& client) {
        // The candidates are the root and each listed node that can itself be opened. Those count
        // three times, so with one of them listed the root is drawn once in four.
        SFNodeList known{client.browser->rootNode};
        for (const auto& [parent, change] : client.open)
            for (const SFNodeRef& child : change ? change->children : SFNodeList{})
                if (SFNodeIsNeighborhood(*child)) known.insert(known.end(), 3, child);
        const SFNodeRef node = anyOf(known);
        if (!client.open.contains(node)) return openNode(client, node);
        client.app->run([&] { client.browser->closeNode(node); });
        world.settle();
        // Only after settling, since a change that was under way may still arrive and its handler
        // needs the entry.
        client.open.erase(node);
    }

    void openNode(Client& client, const SFNodeRef& node) {
        client.app->run([&] { client.browser->openNode(node); });
        // Makes an entry without a list, before the world settles and the first change looks for
        // it.
        client.open[node];
        world.settle();
    }

    void toggle(const ServiceInstance& service) {
        const std::string key = service.name + service.type + service.domain;
        // A published service is withdrawn here by the end of its Publication. One that failed to
        // publish has no entry, so the next toggle tries again.
        if (services_.erase(key)) return;
        publisher_.run([&] {
            if (auto published = phoneDiscovery->publish(service, 1, {}, allInterfaces, [](auto&) {}))
                services_[key] = *std::move(published);
        });
    }

    void resolve(const std::string& name) {
        if (clients.empty()) return;
        TestProgram& app = *anyOf(clients).app;
        const SFNodeRef node = SFNodeCreate(name, name);
        node->serviceName = name;
        node->domain = kSFLocalDomain;
        SFNodeAddProtocol(*node, kSFNodeProtocolSMB);
        app.run([&] {
            auto& resolver = app.keep(std::make_unique<SFOperation>(kSFOperationKindResolver, [](auto&&...) {}));
            resolver->setProperty(node, kSFOperationNodeKey);
            resolver->resume();
        });
    }

    void transferWith(const SFNodeRef& person) {
        daemon_.run([&] {
            SDConnectedBrowser::sharedBrowser()->addFlicketPerson(person);
            SDConnectedBrowser::sharedBrowser()->removeFlicketPerson(person);
        });
    }

    // The last list a client got must equal what its worker would give now. Archives are compared,
    // so a difference in any archived property counts, not only one in names.
    void expectFreshLists(const Client& client) {
        for (const auto& open : client.open) {
            const auto& [parent, last] = open;
            ASSERT_TRUE(last) << client.kind << ' ' << parent->realName;
            const auto worker = client.worker.lock().get();
            const SFNodeList fresh = daemon_.run([&] { return worker->childrenForNode(open.first); });
            EXPECT_TRUE(archiveNodes(last->children) == archiveNodes(fresh))
                << client.kind << ' ' << parent->realName << ": " << listText(last->children) << " / "
                << listText(fresh);
            if (client.kind == kSFBrowserKindNetwork && SFNodeIsRoot(*parent)) {
                EXPECT_EQ(listText(last->sidebar), listText(daemon_.run([&] { return worker->sidebarChildren(); })));
            }
            // Notes the kinds seen, such as "Connected+Hallonet" for a child of the root and
            // "below: Domain" for one deeper, for the check after the last seed.
            for (const SFNodeRef& child : fresh)
                reached_.insert((SFNodeIsRoot(*parent) ? "" : "below: ") +
                                join({child->kinds.begin(), child->kinds.end()}, "+"));
        }
    }

    int transactions() {
        return daemon_.run([] {
            return std::static_pointer_cast<launch::LauncherClient>(kondu::LauncherLine::current())->openTransactions();
        });
    }

    // Runs while the members are being initialized. The kit is published before each start, so a
    // restarted daemon finds the same one.
    TestProgram& installWithKit() {
        phone.beforeEachStart([kit = kit_](Program& program) { kit->publishTo(program); });
        return installConveyd(phone, {std::bind_front(&SeededBrowsing::addRows, this)});
    }

    void addRows(CoreRegistry& registry) {
        addBrowsingRows(registry);
        // Wraps the factory that addBrowsingRows has just set, to note each new worker. The weak
        // pointer leaves the worker's life to the daemon.
        registry.browser = [this, make = registry.browser](const std::string& kind, SFNodeRef root) {
            const auto worker = make(kind, std::move(root));
            newestWorker_ = worker;
            return worker;
        };
    }

    std::mt19937_64 random_;
    std::set<std::string>& reached_;
    std::weak_ptr<BrowserWorker> newestWorker_;
    // Must stand before daemon_, whose initializer passes it on.
    const std::shared_ptr<FakeGathery> kit_ = std::make_shared<FakeGathery>();
    TestProgram& daemon_ = installWithKit();
    TestProgram& publisher_ = phone.client();
    std::map<std::string, std::unique_ptr<Publication>> services_;
    std::map<std::string, Subscription> domains_;
    Misfortunes misfortunes_{world, {facts::managedTopic, facts::radioTopic}};
};

TEST(BrowsingInAnyOrder, TheLastListIsTheTrueOneAndNothingIsLeft) {
    const Seeds seeds(80);
    std::set<std::string> reached;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        SeededBrowsing(seed, reached).play();
    }
    // A run with few seeds may miss some kinds by chance, so they are demanded only when enough
    // were played.
    if (!seeds.enoughForAllEnds) return;
    for (const char* kinds :
         {"Hallonet", "Netbios", "Connected", "Connected+Hallonet", "Hallonet+Netbios", "Hallonet+OptDisc", "Domain",
          "Workgroup", "Flicket+Lessonet+Monogram+Person", "below: Domain", "below: Hallonet", "below: Netbios"})
        EXPECT_TRUE(reached.contains(kinds)) << "no seed lists " << kinds;
}

}  // namespace
