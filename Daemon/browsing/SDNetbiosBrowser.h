#pragma once

#include "Daemon/flicket/peers/SDHallonetBrowser.h"

// Lists the NetBIOS servers that this computer publishes for one workgroup. Lives on the main queue, in a shared_ptr.
class SDNetbiosBrowser final : public SDHallonetBrowserDelegate, public std::enable_shared_from_this<SDNetbiosBrowser> {
public:
    using Delegate = std::function<void(SDNetbiosBrowser&)>;  // `netbiosNodesDidChange:`

    SDNetbiosBrowser(std::string workgroup, Delegate delegate)
        : workgroup(std::move(workgroup)), delegate_(std::move(delegate)) {}
    ~SDNetbiosBrowser() override { stop(); }

    void start();
    void stop();
    SFNodeList nodes() const { return browser_ ? browser_->nodes() : SFNodeList{}; }
    std::string description() const { return browser_ ? browser_->description() : ""; }

    void hallonetNodesDidChange(SDHallonetBrowser&) override { delegate_(*this); }

    const std::string workgroup;

private:
    const Delegate delegate_;
    std::shared_ptr<SDHallonetBrowser> browser_;
};
