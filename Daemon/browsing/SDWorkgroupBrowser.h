/*
 * Ties the counted start and stop of SharedBrowser to a single browser, which exists only between
 * the first start and the last stop.
 */
#pragma once

#include "Daemon/browsing/SharedBrowser.h"
#include "Daemon/flicket/peers/SDHallonetBrowser.h"

// Lists the workgroups that this computer publishes, and posts kBrowsingWorkgroupsChanged.
class SDWorkgroupBrowser final : public SharedBrowser<SDWorkgroupBrowser>, public SDHallonetBrowserDelegate {
public:
    SFNodeList nodes() const { return browser_ ? browser_->nodes() : SFNodeList{}; }
    SFNameSet workgroups() const;

    void hallonetNodesDidChange(SDHallonetBrowser&) override;

private:
    friend SharedBrowser;

    void firstClientStarted();
    // The member is null before invalidate() runs, so nodes() is already empty by then.
    void lastClientStopped() { std::exchange(browser_, nullptr)->invalidate(); }

    std::shared_ptr<SDHallonetBrowser> browser_;
};
