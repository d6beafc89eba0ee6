#include "Cardstage/common/scanner/VisualAuth.h"

#include "platform/queues/Device.h"
#include "platform/ui/Feedback.h"

void VisualAuth::prompt(const std::shared_ptr<ui::NavigationController>& navigation, std::string title,
                        std::int32_t throttleSeconds) {
    visualAuthTryingCode_ = false;
    if (throttleSeconds >= 1)
        visualAuthNextTicks_ = Device::current().engine.now() + std::chrono::seconds(throttleSeconds);
    if (isUp() || !navigation) return;

    vcVisualAuthParent_ = navigation->topViewController();
    const auto scanner = vcVisualAuth_ = CodeScannerViewController::instantiateViewController();
    scanner->setTitleMessage(std::move(title));
    scanner->eventHandler = lifetime_.guard([this](long event) { _handleVisualAuthEvent(event); });
    scanner->scannedCodeHandler =
        lifetime_.guard([this](const std::string& code) { _handleVisualAuthScannedCode(code); });
    // A drag delays the presentation, and the scanner may have been given up by then.
    navigation->presentViewController(scanner, ui::Animated::no, lifetime_.guard([this, weak = std::weak_ptr(scanner)] {
        const auto presented = weak.lock();
        if (!presented) return;
        if (presented != vcVisualAuth_) return presented->dismissViewController(ui::Animated::no);
        if (vcVisualAuthParent_) vcVisualAuthParent_->view().setHidden(true);
    }));
}

void VisualAuth::finish(Task dismissed) {
    if (!isUp()) return;
    ui::playHaptic(ui::Haptic::success);
    dismissScanner(std::move(dismissed));
    showParentAgain();
}

bool VisualAuth::dismissScanner(Task dismissed) {
    const auto scanner = std::exchange(vcVisualAuth_, nullptr);
    if (scanner) scanner->dismissViewController(ui::Animated::yes, std::move(dismissed));
    return scanner != nullptr;
}

void VisualAuth::showParentAgain() {
    if (const auto parent = std::exchange(vcVisualAuthParent_, nullptr)) parent->view().setHidden(false);
}

void VisualAuth::_handleVisualAuthEvent(long event) {
    if (event == CodeScannerViewController::pairManually) {
        log_.info("Visual Auth Event: pair manually");
        dismissScanner();
        showParentAgain();
        handlers_.pairManually();
    } else if (event == CodeScannerViewController::cancel) {
        log_.info("Visual Auth Event: cancel");
        handlers_.cancel(dismissScanner());
    } else {
        log_.info("Visual Auth Event: %ld", event);
    }
}

void VisualAuth::_handleVisualAuthScannedCode(const std::string& code) {
    log_.info("Visual Auth scanned code: '%@'", "*");  // the cards' log is public
    const std::chrono::duration<double> wait = visualAuthNextTicks_ - Device::current().engine.now();
    if (wait.count() > 0)
        log_.info("Visual Auth wait for next allowed time (%.2f seconds)", wait.count());
    else if (std::exchange(visualAuthTryingCode_, true))
        log_.info("Visual Auth ignore scanned code while trying previous code");
    else
        handlers_.tryCode(code);
}
