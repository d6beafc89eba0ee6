#pragma once

#include "platform/log/Log.h"
#include "platform/ui/CodeScannerViewController.h"
#include "platform/ui/NavigationController.h"

// A card's code scanner, from the prompt that offers a code to scan until it is taken away. It hides the page that it
// covers, and passes on one code for each prompt, and none while the session throttles. A member of the card's main
// controller; on the main queue.
class VisualAuth {
public:
    static constexpr std::uint32_t offeredFlag = 0x100;  // of a prompt

    // The scanner has been dismissed when one of the last two runs. The first of them finds the page visible again.
    struct Handlers {
        std::function<void(const std::string& code)> tryCode;
        Task pairManually;
        std::function<void(bool scannerWasUp)> cancel;
    };

    VisualAuth(Log log, Handlers handlers) : log_(std::move(log)), handlers_(std::move(handlers)) {}

    // For each prompt that is to be answered by a scan. A scanner that is up stays.
    void prompt(const std::shared_ptr<ui::NavigationController>& navigation, std::string title,
                std::int32_t throttleSeconds);
    bool isUp() const { return vcVisualAuth_ != nullptr; }

    // The code was right: the haptic, and the page comes back. Without a scanner nothing happens.
    void finish(Task dismissed);
    // For a card that closes: the page stays hidden. False when there was no scanner.
    bool dismissScanner(Task dismissed = {});

    void _handleVisualAuthEvent(long event);
    void _handleVisualAuthScannedCode(const std::string& code);

private:
    void showParentAgain();

    const Log log_;
    const Handlers handlers_;
    std::shared_ptr<CodeScannerViewController> vcVisualAuth_;
    std::shared_ptr<ui::ViewController> vcVisualAuthParent_;
    Instant visualAuthNextTicks_{};
    bool visualAuthTryingCode_ = false;
    Lifetime lifetime_;
};
