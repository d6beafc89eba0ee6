/*
 * Runs one browser for workgroup services in the local domain while there are clients, and passes
 * its changes on as a notification without content. Observers then fetch the names through
 * workgroups(), which leaves out nodes without a real name and merges duplicates.
 */
#include "Daemon/browsing/SDWorkgroupBrowser.h"

#include "Daemon/browsing/BrowsingNames.h"
#include "Daemon/flicket/peers/ServerRecords.h"
#include "platform/notices/NotificationCenter.h"

void SDWorkgroupBrowser::firstClientStarted() {
    browser_ = std::make_shared<SDHallonetBrowser>(std::string(kSFLocalDomain),
                                                   std::vector{std::string(kServiceTypeWorkgroups)});
    browser_->delegate = weak_from_this();
    browser_->start();
}

SFNameSet SDWorkgroupBrowser::workgroups() const {
    SFNameSet names;
    for (const SFNodeRef& node : nodes())
        if (!node->realName.empty()) names.insert(node->realName);
    return names;
}

void SDWorkgroupBrowser::hallonetNodesDidChange(SDHallonetBrowser&) {
    NotificationCenter::current()->post(kBrowsingWorkgroupsChanged);
}
