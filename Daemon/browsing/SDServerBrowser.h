#pragma once

#include <array>

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/browsing/SDNetbiosBrowser.h"

// The daemon's one owner of DNS-SD browsers: one for each family of services and each domain or workgroup, running
// from the first start to the matching last stop. It turns their changes into notifications. Lives on the main queue.
class SDServerBrowser final : public SDHallonetBrowserDelegate, public std::enable_shared_from_this<SDServerBrowser> {
public:
    static std::shared_ptr<SDServerBrowser> sharedBrowser();

    // A stop too many does nothing. Where nothing is browsed there are no nodes.
    void startBrowsingDomain(const std::string& domain);
    void stopBrowsingDomain(const std::string& domain) { stop(servers, domain); }
    SFNodeList hallonetNodesForDomain(const std::string& domain) const { return nodes(servers, domain); }

    void startOptDiscBrowsing(const std::string& domain);
    void stopOptDiscBrowsing(const std::string& domain) { stop(remoteDiscs, domain); }
    SFNodeList optDiscNodesForDomain(const std::string& domain) const { return nodes(remoteDiscs, domain); }

    // Connection and session count only for the first start.
    void startFlicketBrowsing(const std::string& domain, const kondu::Peer& connection, const std::string& sessionID);
    void stopFlicketBrowsing(const std::string& domain);
    SFNodeList flicketNodesForDomain(const std::string& domain) const { return nodes(peers, domain); }

    void startBrowsingWorkgroup(const std::string& workgroup);
    void stopBrowsingWorkgroup(const std::string& workgroup) { stop(workgroupServers, workgroup); }
    SFNodeList netbiosNodesForWorkgroup(const std::string& name) const { return nodes(workgroupServers, name); }

    void setHallonetBrowserMode(std::int64_t mode);
    static std::optional<std::string_view> stringForBrowserMode(std::int64_t mode);

    bool isFlicketEnabled() const { return !browsers_[peers].empty(); }

    // These reach the beaming browser of the local domain, if one runs.
    void setIconData(Bytes iconData, std::string iconHash, const SFNode& person);
    void connectionRefused(const SFNode& person);  // the receiver is gone, though it is still announced
    bool missesReceiver(const SFNode& person) const;
    void incrementTransfersInitiated();
    void incrementTransfersCompleted();

    std::string description() const;

    void hallonetNodesDidChange(SDHallonetBrowser& browser) override;

private:
    enum Family { servers, peers, workgroupServers, remoteDiscs, familyCount };  // in the order of the state dump
    struct Entry {
        int count = 0;
        std::shared_ptr<SDHallonetBrowser> browser;
        std::shared_ptr<SDNetbiosBrowser> netbiosBrowser;  // in its place, for a workgroup
    };

    // Answers the browser when it is new, and so has still to be started.
    std::shared_ptr<SDHallonetBrowser> retain(Family family, const std::string& key, std::vector<std::string> types);
    bool stop(Family family, const std::string& key);  // answers whether the browser has ended by it
    std::shared_ptr<SDHallonetBrowser> find(Family family, std::string_view key) const;
    SFNodeList nodes(Family family, const std::string& key) const;
    static void postNotification(Family family, const std::string& neighborhood);

    std::int64_t mode_ = kSFBrowserModeDefault;
    std::array<std::map<std::string, Entry, std::less<>>, familyCount> browsers_;
};
