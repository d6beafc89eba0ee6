#pragma once

#include "Cardstage/ProximityPairing/AccessoryPage.h"

// The two pages that lead to the pairing of an accessory which belongs to another device. On the main queue.

// Says so.
class RepairConnectPage final : public AccessoryPage {
public:
    RepairConnectPage(ui::Page page, AccessoryCardUserInfo userInfo);

private:
    void _showStart(bool autoStart) override;
    void handleConnectButton();
};

// Asks to hold the button of the case, and goes on once any accessory close by is ready to pair.
class RepairInstructionsPage final : public AccessoryPage {
public:
    RepairInstructionsPage(ui::Page page, AccessoryCardUserInfo userInfo);

private:
    void _showStart(bool autoStart) override;
    void _deviceFound(const SFDevice& device) override;
};
