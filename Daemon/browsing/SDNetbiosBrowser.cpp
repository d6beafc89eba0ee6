#include "Daemon/browsing/SDNetbiosBrowser.h"

#include "Daemon/flicket/peers/ServerRecords.h"

void SDNetbiosBrowser::start() {
    if (browser_) return;
    browser_ = std::make_shared<SDHallonetBrowser>(workgroup, std::vector{std::string(kServiceTypeNetBIOS)});
    browser_->delegate = weak_from_this();
    browser_->start();
}

void SDNetbiosBrowser::stop() {
    if (const auto browser = std::exchange(browser_, nullptr)) browser->invalidate();
}
