/*
 * Leads the user from an accessory that belongs to another device to pairing it. The first page
 * says so and moves on at a tap; the second watches sightings until one qualifies, then hands it
 * to the card, which starts to connect.
 */
#include "Cardstage/ProximityPairing/RepairPages.h"

#include "Cardstage/ProximityPairing/ProximityPairingViewControllerProxy.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "vuvidir/HeadphoneProducts.h"

RepairConnectPage::RepairConnectPage(ui::Page page, AccessoryCardUserInfo userInfo)
    : AccessoryPage(std::move(page), std::move(userInfo), /*infoFlags=*/0) {
    this->page.on("handleConnectButton", [this] { handleConnectButton(); });
}

void RepairConnectPage::_showStart(bool autoStart) {
    AccessoryPage::_showStart(autoStart);
    for (const char* side : {"left", "right"}) updateIndicator(side, /*isAmiss=*/true);
    // The base class has already filled in the texts, so these replace them. The sport earbuds
    // have their own string table, with the product number in both the table's name and the keys.
    if (userInfo.pid != headphones::sportEarbuds)
        return infoLabel.setText(CSGLocalizedString(CSGDeviceClassKey("NOT_YOUR_BUDLET_INFO")));
    const auto bundle = ui::Bundle::named("com.velmar.Vuvidir");
    const std::string table = formatText("Localizable-PID_%d", userInfo.pid),
                      key = formatText("NOT_YOUR_PID_%d", userInfo.pid);
    titleLabel.setText(CSGLocalizedStringEx(*bundle, table, key));
    infoLabel.setText(CSGLocalizedStringEx(*bundle, table, CSGDeviceClassKey(key + "_INFO")));
}

void RepairConnectPage::handleConnectButton() {
    // A tap can still arrive while the card is closing.
    if (!card() || card()->dismissed()) return;
    containerView.setSwipeDismissible(false);
    card()->showRepairInstructions();
}

RepairInstructionsPage::RepairInstructionsPage(ui::Page page, AccessoryCardUserInfo userInfo)
    : AccessoryPage(std::move(page), std::move(userInfo),
                    CSGBluetoothDeviceInfoFlags::Pairing | CSGBluetoothDeviceInfoFlags::Repair,
                    AccessoryTracker::Follows::all) {}

void RepairInstructionsPage::_showStart(bool autoStart) {
    AccessoryPage::_showStart(autoStart);
    if (!product_.repairInstructions.empty()) infoLabel.setText(product_.repairInstructions);
}

void RepairInstructionsPage::_deviceFound(const SFDevice& device) {
    constexpr std::uint32_t inOpenCase = headphones::ready | headphones::lidOpen;
    const SFBLEDevice& sighting = device.bleDevice;
    // Strengths are negative, and 0 on either side never counts as close. With a limit of -50, a
    // floor of -45 passes and -60 does not.
    const bool isClose = userInfo.repairRSSI < 0 && sighting.rssiFloor < 0 && sighting.rssiFloor >= userInfo.repairRSSI;
    // Both bits must be set; a sighting without the field counts as 0 and fails.
    const bool isReady = (sighting.advertisementFields.get("hsStatus", 0u) & inOpenCase) == inOpenCase;
    if (!device.needsSetup || !isClose || !isReady || lidIsClosed(device)) return;
    log().info("Triggering auto-pair for repair: %@", sighting);
    card()->showRepairConnect(sighting);
}
