#pragma once

#include "platform/ui/ViewController.h"

// A viewfinder over the whole screen, which reads the code that another device shows. A simulated device has no camera:
// `device ui scan` holds a code to it. It reports, and stays until its owner dismisses it. On the main queue.
class CodeScannerViewController final : public ui::ViewController {
public:
    enum Event : long { cancel = 1, pairManually = 2 };

    static std::shared_ptr<CodeScannerViewController> instantiateViewController();
    explicit CodeScannerViewController(ui::Page page);

    void setTitleMessage(std::string message) const;

    std::function<void(long event)> eventHandler;
    std::function<void(const std::string& code)> scannedCodeHandler;  // for each code that it sees, also the same again
};
