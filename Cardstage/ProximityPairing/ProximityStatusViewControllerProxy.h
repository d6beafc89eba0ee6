#pragma once

#include "Cardstage/ProximityPairing/ProximityCommonViewControllerProxy.h"

// The card of paired earbuds in their open case: their batteries, or that the two are of different pairs.
class ProximityStatusViewControllerProxy final : public ProximityCommonViewControllerProxy {
public:
    ProximityStatusViewControllerProxy();

private:
    std::shared_ptr<ui::ViewController> firstPage() override;
    void _handleHomeButtonPressed() override;
    void _testHandler(const Dictionary& words) override;
};
