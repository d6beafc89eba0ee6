#pragma once

#include "Daemon/browsing/DomainTree.h"
#include "Daemon/browsing/SharedBrowser.h"
#include "platform/dnssd/ServiceDiscovery.h"
#include "platform/queues/Timer.h"

// Finds the browsable domains besides the local one, and posts kBrowsingDomainsChanged.
class SDDomainBrowser final : public SharedBrowser<SDDomainBrowser> {
public:
    SFNodeList childrenForNode(const SFNode& node) const { return domainTree_.childrenForNode(node); }

private:
    friend SharedBrowser;

    void firstClientStarted();
    void lastClientStopped();
    void scheduleBrowser();
    void forgetDomains();
    void restart();
    void searchAnswered(const Result<DomainEvent>& event);

    SFNameSet domains_;  // as they were received
    DomainTree domainTree_;
    Subscription search_;
    std::optional<Timer> timer_;  // of the restart; made at the very first start
    std::vector<Subscription> observers_;
};
