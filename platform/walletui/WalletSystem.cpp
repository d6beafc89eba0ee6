#include "platform/walletui/WalletSystem.h"

#include "platform/passes/PaymentFacts.h"
#include "platform/passes/WalletLog.h"
#include "platform/queues/Program.h"

bool WalletSecureElementIsAvailable() { return Facts().get(facts::secureElement); }
bool WalletHasFaceRecognition() { return Facts().get(facts::faceRecognition); }
bool WalletSecureElement::isInFailForward() { return Facts().get(facts::failForward); }

WalletBacklightController& WalletBacklightController::sharedInstance() {
    return *Program::current().shared<WalletBacklightController>();
}

void WalletBacklightController::beginAllowingBacklightRamping(const void* requester) {
    if (requesters_.insert(requester).second && requesters_.size() == 1)
        wallet_log.notice("Backlight ramping is allowed");
}

void WalletBacklightController::endAllowingBacklightRamping(const void* requester) {
    if (requesters_.erase(requester) && requesters_.empty())
        wallet_log.notice("Backlight ramping is no longer allowed");
}

void walletui_resetSharedRootAuthenticationContext() { wallet_log.info("The authentication context is reset"); }
