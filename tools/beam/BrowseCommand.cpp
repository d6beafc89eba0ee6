/*
 * Keeps a picture of the servers, domains, workgroups or shared discs around and prints it once or
 * as running news. Each change that NearbyServers reports turns its nodes into Sight records,
 * sorted by rank and name. With --once the first settled list is printed and the program exits;
 * otherwise the records are compared by identity with those told last, and only the differences
 * are printed. Identity thus decides what is the same thing, and the line's wording decides what
 * counts as a change.
 */
#include "tools/beam/BrowseCommand.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "tools/beam/NearbyServers.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"

namespace {

struct BrowseOptions {
    bool discs = false, sidebar = false, once = false;
    std::optional<std::string> neighborhood;
};

// One thing that is so at present.
struct Sight {
    // The order of these values is the order of the list, since sights() sorts by rank first.
    enum Rank { server, domain, workgroup, all };

    Rank rank = server;
    std::string name;
    std::string identity;  // stays while the thing does
    // An empty lineWhenGone lets the thing disappear without news.
    std::string line, lineWhenGone;
    // Left out of an initializer, this copies line, which is declared earlier and so is already
    // set.
    std::string lineWhenChanged = line;
};

// The name may be a domain's or a workgroup's, and a workgroup whose servers are listed at the root has no node there.
SFNodeRef nodeToOpen(const BrowseOptions& options) {
    if (!options.neighborhood) return nullptr;
    const std::string& name = *options.neighborhood;
    const SFNodeRef node = SFNodeCreate(name, name);
    node->domains = {name};
    SFNodeAddKind(*node, kSFNodeKindDomain);
    if (options.discs) {
        SFNodeAddKind(*node, kSFNodeKindRoot);  // discs are looked for only below one
    } else {
        // For --in Office the domain stays Office as typed and the workgroup becomes office; the
        // node then has both kinds.
        node->workgroups = {lowerAscii(name)};
        SFNodeAddKind(*node, kSFNodeKindWorkgroup);
    }
    return node;
}

Sight sightOfNeighborhood(const SFNode& node) {
    const bool isDomain = node.hasKind(kSFNodeKindDomain);
    const std::string title = (isDomain ? "Domain " : "Workgroup ") + node.realName;
    // The identity contains the kind, so a domain and a workgroup of the same name are told apart.
    return {isDomain ? Sight::domain : Sight::workgroup, node.realName, title, title + " is here", title + " has gone"};
}

Sight sightOfDisc(const SFNode& node) {
    constexpr std::uint64_t asksFirst = 0x200;
    const std::string& name = node.displayName;
    const std::string condition = node.flags.value_or(0) & asksFirst ? ", and asks its owner first" : "";
    return {Sight::server, name, name, name + " shares a disc" + condition, name + " has gone"};
}

Sight sightOfServer(const SFNode& node, const std::string& address) {
    const std::string& name = node.displayName;
    // The identity leaves out the address, so a server that moves is reported as changed and not
    // as gone and back again.
    Sight sight{Sight::server, name, "server " + lowerAscii(name),
                name + " is here" + (address.empty() ? "" : ": " + address), name + " has gone"};
    if (!address.empty()) sight.lineWhenChanged = name + " is now at " + address;
    return sight;
}

// It stays the same mount when its host gets a server's name.
Sight sightOfMount(const SFNode& node) {
    const std::string& name = node.displayName;
    // When only the name differs, the identity stays and the line changes, so the mount is
    // announced under its new name and nothing is said to have gone.
    return {Sight::server, name, "mount " + hostOfURL(node.url), name + " is mounted", name + " is no longer mounted"};
}

// Tells what comes and goes until Ctrl-C, or once what is there.
class ServerListing {
public:
    explicit ServerListing(BrowseOptions options)
        : options_(std::move(options)),
          servers_(options_.discs ? kSFBrowserKindRemoteDisc : kSFBrowserKindNetwork, nodeToOpen(options_),
                   [this] { options_.once ? printOnce() : printChanges(); }) {
        if (options_.once) return;
        interrupt_ = endWellOnInterrupt();
        Terminal::current()->print("Looking for servers. Press Ctrl-C to end.");
    }

private:
    std::vector<Sight> sights() const {
        std::vector<Sight> sights;
        for (const SFNodeRef& node : options_.sidebar ? servers_.sidebar : servers_.children) addSights(*node, sights);
        // A server named Zeta comes before a domain named Alpha, as rank outweighs name; equal
        // entries keep the order of the nodes.
        std::ranges::stable_sort(sights, {},
                                 [](const Sight& sight) { return std::pair(sight.rank, lowerAscii(sight.name)); });
        return sights;
    }

    void addSights(const SFNode& node, std::vector<Sight>& sights) const {
        // The first three kinds each yield one sight and return. A server further down can yield
        // two, one for being here and one for being mounted, with identities of their own.
        if (SFNodeIsNeighborhood(node)) return sights.push_back(sightOfNeighborhood(node));
        if (node.hasKind(kSFNodeKindOptDisc)) return sights.push_back(sightOfDisc(node));
        if (node.hasKind(kSFNodeKindAll)) return sights.push_back({Sight::all, {}, {}, node.displayName});

        if (node.hasKind(kSFNodeKindHallonet)) {
            // While changes are being followed, a server without an address is held back until it
            // has one. With --once there is no later chance, so it is listed without.
            if (const auto address = servers_.addresses.addressOf(node); address || options_.once)
                sights.push_back(sightOfServer(node, address.value_or("")));
        } else if (node.hasKind(kSFNodeKindNetbios) || node.hasKind(kSFNodeKindManaged)) {
            sights.push_back(sightOfServer(node, node.url));
        }
        if (SFNodeIsMounted(node)) sights.push_back(sightOfMount(node));
    }

    void printOnce() const {
        // Until the search has settled, an empty list does not mean that nothing is there.
        if (!servers_.hasSettled()) return;
        const std::vector<Sight> present = sights();
        for (const Sight& sight : present) Terminal::current()->print(sight.line);
        if (present.empty()) Terminal::current()->print(options_.discs ? "No discs found." : "No servers found.");
        Program::current().exit(EXIT_SUCCESS);
    }

    void printChanges() {
        const std::vector<Sight> present = sights();
        // The old picture is taken out and the new one stored before anything is printed, so both
        // are at hand for the comparison. Departures are told before arrivals.
        std::map<std::string, Sight> before = std::exchange(told_, {});
        for (const Sight& sight : present) told_[sight.identity] = sight;
        for (const auto& [identity, sight] : before)
            if (!told_.contains(identity) && !sight.lineWhenGone.empty()) printNews(sight.lineWhenGone);
        for (const Sight& sight : present) {
            if (const auto known = before.find(sight.identity); known == before.end())
                printNews(sight.line);
            else if (known->second.line != sight.line)
                printNews(sight.lineWhenChanged);
        }
    }

    const BrowseOptions options_;
    std::map<std::string, Sight> told_;  // by identity
    NearbyServers servers_;
    Subscription interrupt_;
};

}  // namespace

Result<Task> parseBrowseCommand(Arguments arguments) {
    BrowseOptions options{.neighborhood = takeOption(arguments, "--in")};
    options.discs = takeFlag(arguments, "--discs");
    options.sidebar = takeFlag(arguments, "--sidebar");
    options.once = takeFlag(arguments, "--once");
    TRY(cli::operands(std::move(arguments), 0));
    if (auto& name = options.neighborhood) {
        // One trailing dot is dropped: "office." becomes "office", while "." becomes empty and is
        // refused.
        if (name->ends_with('.')) name->pop_back();
        if (name->empty()) return cli::misuse("--in needs a domain or a workgroup");
    }
    if (options.sidebar && (options.discs || options.neighborhood))
        return cli::misuse("--sidebar goes with neither --discs nor --in");
    return Task([options] { Program::current().publish<ServerListing>(std::make_shared<ServerListing>(options)); });
}
