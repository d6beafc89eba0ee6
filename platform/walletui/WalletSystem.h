#pragma once

#include <set>

// The hardware around the wallet. Facts say what there is, and what is asked of it is a line in the device's log.

bool WalletSecureElementIsAvailable();
bool WalletHasFaceRecognition();

struct WalletSecureElement {
    static bool isInFailForward();
};

// The screen may brighten for a pass while anybody allows it. Belongs to the main queue.
class WalletBacklightController {
public:
    static WalletBacklightController& sharedInstance();

    void beginAllowingBacklightRamping(const void* requester);
    void endAllowingBacklightRamping(const void* requester);

private:
    std::set<const void*> requesters_;
};

// The user must be recognised anew for the next payment.
void walletui_resetSharedRootAuthenticationContext();
