#pragma once

#include "platform/affinor/AffinorFileTransferSession.h"
#include "vuvidir/setup/SFDeviceSetupSession.h"

// Sets up a new phone or tablet. A failure is "Final" with an error. "StopSetup" is an end too: nothing follows it.
class SFDeviceSetupSessionQuolm final : public SFDeviceSetupSession {
public:
    SFDeviceSetupSessionQuolm();

    void tryPIN(std::string code) { pairSetupTryPIN(std::move(code)); }  // typed or scanned
    void setPairFlags(std::uint32_t flags);  // without SFPINFlagScan no later prompt offers a code to scan

    // From "SecurityFinish" on, if the new device migrates; always the same one. It sends inside this session, which
    // does not finish while it runs.
    std::shared_ptr<AffinorFileTransferSession> fileTransferSessionTemplate();
    void sendAppEvent(Dictionary event);  // dropped unless the code is proven
};
