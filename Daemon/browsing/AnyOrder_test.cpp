// Clients open and close nodes while the neighbourhood changes, at moments and in an order that a seed decides.

#include <random>

#include "Daemon/browsing/FakeGathery.h"
#include "Daemon/browsing/SDConnectedBrowser.h"
#include "Daemon/browsing/TestBrowsing.h"
#include "platform/launch/Line.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/testing/Seeds.h"
#include "vuvidir/SFOperation.h"

namespace {

constexpr std::string_view browserKinds[] = {kSFBrowserKindNetwork, kSFBrowserKindNetwork, kSFBrowserKindPrinter,
                                             kSFBrowserKindRemoteDisc, kSFBrowserKindFlicket};

struct Client {
    std::string_view kind;
    TestProgram* app = nullptr;
    SFBrowser* browser = nullptr;
    std::weak_ptr<BrowserWorker> worker;
    std::map<SFNodeRef, std::optional<SFBrowser::Change>, SFNodeOrder> open;  // with the last list of each
};

struct Clients {
    std::list<Client> clients;  // outlives the programs that write to it
};

class SeededBrowsing : Clients, TestPeers {
public:
    SeededBrowsing(std::uint64_t seed, std::set<std::string>& reached) : random_(seed), reached_(reached) {
        phone.setFact(facts::lessonetEnabled, true);
        phone.setPreference("WorkgroupThreshold", 2);
    }

    void play() {
        world.advance(1h);
        const int idleTransactions = transactions();
        for (int round = 0; round < 6; ++round) {
            for (int step = 0; step < 15; ++step) {
                act();
                world.advance(pick<Duration>({0s, 0s, 5ms, 150ms, 400ms}));
            }
            world.advance(4s);
            for (const Client& client : clients) expectFreshLists(client);
        }

        for (const Client& client : clients) client.app->kill();
        EXPECT_EQ(discovery.lookupCount() + mounts->watcherCount() + kit_->runningBrowsers(), 0u);
        EXPECT_EQ(transactions(), idleTransactions);
        world.advance(1min);
        int deadlines = 0;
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

    void act() {
        const std::string name = pick({"Attic", "srv1", "nas"}), workgroup = pick({"A", "B", "C"});
        const std::string domain = pick({"x.y", "w.x.y"});
        switch (random_() % 12) {
            case 0: return clients.size() < 5 ? addClient() : endClient();
            case 1:
            case 2: return clients.empty() ? addClient() : openOrClose(anyOf(clients));
            case 3:
            case 4:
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
            default: return transferWith(SFNodeCreate(name, name));
        }
    }

    void addClient() {
        Client& client = clients.emplace_back(Client{anyOf(browserKinds), &entitledClient(phone)});
        client.app->run([&] {
            const auto changed = [&client](const SFBrowser::Change& change) { client.open.at(change.parent) = change; };
            client.browser = client.app->keep(std::make_unique<SFBrowser>(client.kind, changed)).get();
        });
        world.settle();
        client.worker = newestWorker_;
        openOrClose(client);
    }

    void endClient() {
        clients.front().app->kill();
        clients.pop_front();
    }

    // A node that was listed is a copy of the daemon's, and so is the one that closes it.
    void openOrClose(Client& client) {
        SFNodeList known{client.browser->rootNode};
        for (const auto& [parent, change] : client.open)
            for (const SFNodeRef& child : change ? change->children : SFNodeList{})
                if (SFNodeIsNeighborhood(*child)) known.insert(known.end(), 3, child);
        const SFNodeRef node = anyOf(known);
        const bool isOpen = client.open.contains(node);
        client.app->run([&] { isOpen ? client.browser->closeNode(node) : client.browser->openNode(node); });
        if (!isOpen) client.open[node];
        world.settle();
        if (isOpen) client.open.erase(node);
    }

    void toggle(const ServiceInstance& service) {
        const std::string key = service.name + service.type + service.domain;
        if (services_.erase(key)) return;
        services_[key] =
            phone.run([&] { return *phoneDiscovery->publish(service, 1, {}, allInterfaces, [](auto&) {}); });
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
            for (const SFNodeRef& child : fresh)
                reached_.insert((SFNodeIsRoot(*parent) ? "" : "below: ") +
                                join({child->kinds.begin(), child->kinds.end()}, "+"));
        }
    }

    int transactions() {
        return daemon_.run(
            [] { return std::static_pointer_cast<launch::Line>(kondu::LauncherLine::current())->openTransactions(); });
    }

    void addRows(CoreRegistry& registry) {
        addBrowsingRows(registry);
        registry.browser = [this, make = registry.browser](const std::string& kind, SFNodeRef root) {
            const auto worker = make(kind, std::move(root));
            newestWorker_ = worker;
            return worker;
        };
    }

    std::mt19937_64 random_;
    std::set<std::string>& reached_;
    std::weak_ptr<BrowserWorker> newestWorker_;
    TestProgram& daemon_ = installConveyd(phone, {std::bind_front(&SeededBrowsing::addRows, this)});
    const std::shared_ptr<FakeGathery> kit_ = FakeGathery::publishIn(daemon_.program());
    std::map<std::string, std::unique_ptr<Publication>> services_;
    std::map<std::string, Subscription> domains_;
};

TEST(BrowsingInAnyOrder, TheLastListIsTheTrueOneAndNothingIsLeft) {
    const Seeds seeds(25);
    std::set<std::string> reached;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        SeededBrowsing(seed, reached).play();
    }
    if (!seeds.enoughForAllEnds) return;
    for (const char* kinds :
         {"Hallonet", "Netbios", "Connected", "Connected+Hallonet", "Hallonet+Netbios", "Hallonet+OptDisc", "Domain",
          "Workgroup", "Flicket+Lessonet+Monogram+Person", "below: Domain", "below: Hallonet", "below: Netbios"})
        EXPECT_TRUE(reached.contains(kinds)) << "no seed lists " << kinds;
}

}  // namespace
