#pragma once

#include "Cardstage/ProximityPairing/PairingResult.h"
#include "Cardstage/ProximityPairing/ProximityCommonViewControllerProxy.h"

// The card that pairs headphones or earbuds, also those that belong to another device, and then shows their batteries.
// Its pages ask it for each change of page. On the main queue.
class ProximityPairingViewControllerProxy final : public ProximityCommonViewControllerProxy {
public:
    ProximityPairingViewControllerProxy();

    void viewDidAppear() override;
    void viewDidDisappear() override;

    void showConnectUI();  // it connects at once
    void showRepairInstructions();
    void showRepairConnect(const SFBLEDevice& sighting);
    void showStatus(const std::optional<SFDevice>& device);  // without one, with the levels of the request
    void _trainingStart();
    void reportResult() { result.reportOnce(accessory.sessionUUID); }

    PairingResult result;

private:
    std::shared_ptr<ui::ViewController> firstPage() override;
    void _handleHomeButtonPressed() override;
    void willDismiss(CSGDismissReason reason) override;
    void _testHandler(const Dictionary& words) override;

    template <class Page>
    std::shared_ptr<ProximityPage> accessoryPage(ProximityViewType type);
    std::shared_ptr<ProximityPage> connectPage();
};
