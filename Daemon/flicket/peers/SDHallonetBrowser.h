#pragma once

#include <deque>

#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/kondu/Peer.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFNode.h"

class BeamingSession;
class SDHallonetBrowser;
class SDStatusMonitor;

struct SDHallonetBrowserDelegate {
    virtual ~SDHallonetBrowserDelegate() = default;
    // The time to read nodes() again. May invalidate and release the browser.
    virtual void hallonetNodesDidChange(SDHallonetBrowser& browser) = 0;
};

// Watches one DNS-SD domain for some service types, and keeps a node for each service name. With the beaming type it
// is a beaming browser: it runs only while screen and radios are on, and has a BeamingSession meanwhile.
// Lives on the main queue, in a shared_ptr. What it does with single services lies in SDHallonetBrowserServices.cpp.
class SDHallonetBrowser : public std::enable_shared_from_this<SDHallonetBrowser> {
public:
    SDHallonetBrowser(std::string domain, std::vector<std::string> types);
    ~SDHallonetBrowser();

    void start();
    void stop();
    void invalidate();  // stops it for good
    void setMode(std::int64_t mode);

    SFNodeList nodes();
    bool browsesFor(std::string_view type) const;
    std::string description() const;

    void setIconData(Bytes iconData, std::string iconHash, const SFNode& person);
    void connectionRefused(const SFNode& person);  // hides that receiver until it answers a probe again
    bool misses(const SFNode& person) const;       // it was there, and is not announced any more, or hidden

    const std::string domain;
    const std::vector<std::string> types;
    std::weak_ptr<SDHallonetBrowserDelegate> delegate;

    // For the metrics of a beaming browser; the first two are set before start().
    std::optional<std::string> sessionID;
    std::optional<kondu::Peer> konduConnection;
    std::int32_t transfersInitiated = 0, transfersCompleted = 0;

private:
    static constexpr Duration retryDelayAfterBrowseError = 2s;

    struct RecordQuery {
        Subscription query;
        std::unique_ptr<Timer> timer;
    };

    void observeChanges();
    void updateBrowserState();
    bool shouldStart() const;
    void startBrowsing();
    void restartAfterDelay(Duration delay);
    void restartBrowser();
    unsigned getInterface(unsigned interface);
    SFNodeList serverNodes() const;
    SFNodeList nodesToList();
    void notifyClient();
    void notifyClientIfDone();

    void handleBrowseCallBack(const Result<BrowseEvent>& event);
    bool validFlicketInterface(unsigned interface) const;
    void addService(const ServiceInstance& service, unsigned interface);
    SFNodeRef createNode(const ServiceInstance& service, unsigned interface);
    void removeService(const ServiceInstance& service);
    void startRecordQuery(const ServiceInstance& service, unsigned interface);
    void startNextQueries();
    void followTxtRecord(const ServiceInstance& service, unsigned interface);
    void handleQueryCallBack(const ServiceInstance& service, const Result<TxtRecord>& txt);
    void processTXTRecordUpdate(const ServiceInstance& service, const TxtRecord& txt);

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<SDStatusMonitor> monitor_;
    const bool isFlicket_, isNetBIOS_, isWorkgroups_;
    std::int64_t mode_ = kSFBrowserModeDefault;
    bool invalidated_ = false;
    unsigned zplkIndex_ = 0;

    std::vector<Subscription> browses_;                                      // one for each type while it browses
    std::map<std::string, SFNodeRef> servers_;                               // by the service's name in lower case
    std::map<std::pair<std::string, std::string>, RecordQuery> dnsQueries_;  // by that name and the type
    std::deque<std::pair<ServiceInstance, unsigned>> queriesToStart_;        // with the interface
    int queriesJustStarted_ = 0;
    std::optional<SFNodeList> serverCache_;
    std::unique_ptr<BeamingSession> session_;

    Timer restartTimer_, endOfBurst_, queryPause_;
    std::vector<Subscription> observers_;
};
