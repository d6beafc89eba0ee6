/*
 * Connects the buttons and the viewfinder of a scanner page to the two handlers that its owner
 * sets.
 */
#include "platform/ui/CodeScannerViewController.h"

#include "platform/ui/Node.h"
#include "platform/ui/Pagebook.h"

std::shared_ptr<CodeScannerViewController> CodeScannerViewController::instantiateViewController() {
    return ui::Pagebook("CodeScanner", ui::Bundle::named("UI")).instantiate<CodeScannerViewController>("Scanner");
}

CodeScannerViewController::CodeScannerViewController(ui::Page page) : ViewController(std::move(page)) {
    const auto report = [this](Event event) {
        // Looked up at each event, so the owner may set it after creation. The copy keeps the
        // handler alive if it replaces or clears itself while it runs.
        if (const auto handler = eventHandler) handler(event);
    };
    this->page.on("handleCancelButton", std::bind_front(report, cancel));
    this->page.on("handleManualButton", std::bind_front(report, pairManually));
    this->page.outlet("cancelButton").set("cancels", true);
    // A page without a viewfinder still works, but reports no codes.
    if (const ui::View viewfinder = this->page.outlet("viewfinder"))
        viewfinder.node()->scanned = [this](const std::string& code) {
            if (const auto handler = scannedCodeHandler) handler(code);
        };
}

void CodeScannerViewController::setTitleMessage(std::string message) const {
    ui::Label(page, "titleLabel").setText(std::move(message));
}
