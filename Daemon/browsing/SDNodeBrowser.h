#pragma once

#include "platform/kondu/Peer.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/settings/Facts.h"
#include "vuvidir/SFNode.h"

class SDConnectedBrowser;
class SDDomainBrowser;
class SDLessonetBrowser;
class SDManagedBrowser;
class SDServerBrowser;
class SDStatusMonitor;
class SDWorkgroupBrowser;

// Watches the children of one node that a client has opened, and tells of a burst of changes once. Node and kind decide
// which sources it starts; the list is put together from them when it is asked for. A server has no children, since
// shares are not listed. Lives on the main queue; owned by its network browser.
class SDNodeBrowser {
public:
    // `nodeBrowser:nodesChangedForParent:protocol:error:`; may destroy the node browser.
    using Delegate = std::function<void(SFNodeRef parent, std::string protocol, int error)>;

    static constexpr int failure = -1;

    SDNodeBrowser(SFNodeRef parent, std::string protocol, std::string kind, kondu::Peer connection, Delegate delegate);
    ~SDNodeBrowser();

    void start();
    void stop();

    void setMode(std::int64_t mode);  // only the network kind has one
    std::int64_t mode() const { return mode_; }

    SFNodeList nodes() const;
    SFNodeList sidebarNodes() const;  // differs only for the root
    int addNode(const SFNodeRef& node);
    int removeNode(const SFNodeRef& node);

private:
    using Browses = std::map<std::string, Subscription, std::less<>>;  // references to the server browser's, by name

    // What it holds from start() to stop(). A shared browser is stopped when it is let go of.
    struct Sources {
        Browses domains;  // for servers, discs or peers, as the kind says
        Browses netbiosWorkgroups;
        std::shared_ptr<SDDomainBrowser> domainBrowser;
        std::shared_ptr<SDWorkgroupBrowser> workgroupBrowser;
        std::shared_ptr<SDConnectedBrowser> connectedBrowser;
        std::shared_ptr<SDManagedBrowser> managedBrowser;
        std::shared_ptr<SDLessonetBrowser> lessonetBrowser;
        std::map<std::string_view, Subscription> observers;  // by the notification's name
        std::vector<Subscription> managementChanges;
    };

    void loadNeighborhood();
    void loadRoot();
    void loadHallonet();
    void loadNetbios();
    void loadDomains();
    void loadWorkgroups();
    void loadConnected();
    void loadManaged();
    void loadLessonet();
    void loadOptDisc();
    void loadFlicket();
    void loadWhile(const Fact<bool>& allowed, const Task& load, const Task& unload);
    void holdDomains(std::string_view notification, void (SDServerBrowser::*stopBrowsing)(const std::string&));

    void observe(std::string_view notification, Duration delay);
    void observeServers(std::string_view notification, const Browses& browses);
    void notifyClientAboutWorkgroups();
    void notifyClientIfAny(const SFNodeList& nodes);
    void notifyClient(Duration delay);

    SFNodeList nodesInDomain(const std::string& domain) const;
    SFNodeList serverNodes() const;
    SFNodeList neighborhoodNodes() const;

    const SFNodeRef parent_;
    const std::string protocol_, kind_;
    const kondu::Peer connection_;
    const Delegate delegate_;
    const std::shared_ptr<SDServerBrowser> serverBrowser_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    std::int64_t mode_ = kSFBrowserModeDefault;
    bool combineWorkgroups_ = false;  // their servers are listed in their place

    std::optional<Timer> timer_;  // from start() to stop()
    Instant tellBy_;              // while the timer is armed
    Sources sources_;
};
