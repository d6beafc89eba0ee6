#pragma once

#include "platform/walletui/WalletPassGroupsViewController.h"

// Turns a link, a shortcut or an activity into one call on the card list. Keeps no state. For the main queue.
class TKQRouter {
public:
    TKQRouter(std::shared_ptr<WalletPassGroupsViewController> cards, Task locationRequested)
        : cards(std::move(cards)), locationRequested(std::move(locationRequested)) {}

    void routeURL(const std::string& url) const;  // one that it does not understand is a line in the log
    void routeShortcut(const std::string& type, const Dictionary& userInfo) const;
    void routeActivity(const std::string& type, const Dictionary& userInfo) const;

    const std::shared_ptr<WalletPassGroupsViewController> cards;
    const Task locationRequested;
};
