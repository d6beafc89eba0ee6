/*
 * Runs the pairing card from its first page to the battery pages. A supported accessory starts at
 * the connect page, or at the repair page if it is in repair mode; an unsupported one starts with
 * the offer to look for an update, from where the user can still go on to connect. The pages call
 * back into this controller for each step, and it keeps what it knows in `accessory`, which must
 * be up to date before the next page is built. The outcome is noted in `result` before the card
 * goes away, because the report is made on the way out.
 */
#include "Cardstage/ProximityPairing/ProximityPairingViewControllerProxy.h"

#include "Cardstage/ProximityPairing/ProximityLogs.h"
#include "Cardstage/ProximityPairing/ProximityPairingViewController.h"
#include "Cardstage/ProximityPairing/ProximityStatusViewController.h"
#include "Cardstage/ProximityPairing/RepairPages.h"
#include "Cardstage/ProximityPairing/TriggerPhraseTrainingPage.h"
#include "Cardstage/common/privacy/PrivacySplash.h"
#include "platform/bluetooth/Address.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

namespace {

constexpr const char* pairingPagebook = "ProximityPairing-Y613";

// For an accessory that this system does not know: look for an update, or pair it all the same.
class AudioSoftwareUpdateViewController final : public ProximityPage {
public:
    // The parameter `page` hides the member and has already been moved from, so the handlers must
    // be attached through `this->page`.
    explicit AudioSoftwareUpdateViewController(ui::Page page) : ProximityPage(std::move(page), "SoftwareUpdate") {
        this->page.on("handleCheckForUpdateButton",
                      [this] { dismissAndOpen(CSGDismissReasonUserClosed, "settings:page=UPDATE"); });
        this->page.on("handleSetupButton", [this] {
            if (const auto main = mainController<ProximityPairingViewControllerProxy>()) main->showConnectUI();
        });
    }
};

}  // namespace

ProximityPairingViewControllerProxy::ProximityPairingViewControllerProxy()
    : ProximityCommonViewControllerProxy({.log = gLogCategory_ProxPairUI,
                                          .logWord = "Proxy",
                                          .name = "ProximityPairing",
                                          .orientations = CardFlow::Orientations::current,
                                          .ignoresFirstHomePress = true}) {}

void ProximityPairingViewControllerProxy::viewDidAppear() {
    result.cardAppeared();
    ProximityCommonViewControllerProxy::viewDidAppear();
}

// Reports here as well as in willDismiss, which covers a card that goes away without being
// dismissed. The outcome has to be settled before the report reads it.
void ProximityPairingViewControllerProxy::viewDidDisappear() {
    result.settle(PairingResult::disappeared);
    reportResult();
    ProximityCommonViewControllerProxy::viewDidDisappear();
}

std::shared_ptr<ui::ViewController> ProximityPairingViewControllerProxy::firstPage() {
    if (accessory.supportedDevice) return takeOver(connectPage());
    return takeOver(std::make_shared<AudioSoftwareUpdateViewController>(loadPage(pairingPagebook, "SoftwareUpdate")));
}

void ProximityPairingViewControllerProxy::_handleHomeButtonPressed() {
    // Must come before dismiss, since willDismiss sends the report and would otherwise not know
    // that the home button was the cause.
    result.userLeft(PairingResult::homeButtonPressed);
    dismiss(CSGDismissReasonHomeButton);
}

void ProximityPairingViewControllerProxy::willDismiss(CSGDismissReason reason) {
    reportResult();
    ProximityCommonViewControllerProxy::willDismiss(reason);
}

// The page takes its own copy of `accessory`, so a change made after this call does not reach it.
template <class Page>
std::shared_ptr<ProximityPage> ProximityPairingViewControllerProxy::accessoryPage(ProximityViewType type) {
    viewType = type;
    return std::make_shared<Page>(loadPage(pairingPagebook, pageIdentifierOf(type)), accessory);
}

std::shared_ptr<ProximityPage> ProximityPairingViewControllerProxy::connectPage() {
    if (accessory.repairMode) return accessoryPage<RepairConnectPage>(ProximityViewType::RepairConnect);
    return accessoryPage<ProximityPairingViewController>(ProximityViewType::Pairing);
}

void ProximityPairingViewControllerProxy::showConnectUI() {
    accessory.autoStart = true;
    showPage(connectPage());
}

void ProximityPairingViewControllerProxy::showRepairInstructions() {
    showPage(accessoryPage<RepairInstructionsPage>(ProximityViewType::RepairInstructions), ui::Animated::no);
}

// Goes from the repair instructions to pairing with the accessory just sighted. Without a
// well-formed address it returns before anything is changed, so the instructions stay and a later
// sighting can try again. A missing address and one of the wrong size are logged with different
// statuses.
void ProximityPairingViewControllerProxy::showRepairConnect(const SFBLEDevice& sighting) {
    const Bytes address = sighting.bluetoothAddress();
    const std::optional<std::string> text = formattedBluetoothAddress(address);
    if (!text) {
        flow.log.error(address.empty() ? "### No device address for %@" : "### Bad device address size for %@",
                       sighting);
        return flow.log.error("### ShowRepairConnect failed: %{public}@, %@",
                              SFStatusError(address.empty() ? kSFStatusMissingValue : kSFStatusBadSize), sighting);
    }
    accessory.autoStart = true;
    accessory.deviceIdentifier = sighting.identifier;
    accessory.deviceAddress = *text;
    // connectPage would choose the repair page again if this were still set.
    accessory.repairMode = false;
    showPage(connectPage(), ui::Animated::no);
}

// Serves both the end of pairing and the training page. `statusPagesFollow` is set before the
// levels are handed over, because that call may change the page.
void ProximityPairingViewControllerProxy::showStatus(const std::optional<SFDevice>& device) {
    const BatteryLevels levels = device ? BatteryLevels::of(*device) : accessory.levels;
    if (device)
        flow.log.info("Show post-pair status for device %@", device->bleDevice);
    else
        flow.log.info("Show post-pair status: L %+.0f%%, R %+.0f%%, C %+.0f%%", 100 * levels.left, 100 * levels.right,
                      100 * levels.ofCase);
    statusPagesFollow = AccessoryTracker::Follows::justPaired;
    updateViewForLevels(levels);
}

void ProximityPairingViewControllerProxy::_trainingStart() {
    flow.log.info("Train Start");
    // Wraps each answer of the training page alike: it is logged even if the card is already
    // dismissed, but acted on only if it is not.
    const auto step = [this](const char* name, Task action) -> Task {
        return guard([this, name, action] {
            flow.log.info("Train %{public}s", name);
            if (!dismissed()) action();
        });
    };
    const TriggerPhraseTrainingPage::Delegate delegate{
        .dismissSetup = step("DismissSetup", [this] { dismiss(CSGDismissReasonUserClosed); }),
        .skipSetup = step("SkipSetup", [this] { showStatus({}); }),
        .continueSetup = step("ContinueSetup", [this] { showStatus({}); }),
        .showLearnMore = step("ShowLearnMore", [this] { presentPrivacySplash(*vcNav, privacyOfVexa); })};
    showPage(
        std::make_shared<TriggerPhraseTrainingPage>(loadPage(pairingPagebook, "Training"), localizedName, delegate));
}

void ProximityPairingViewControllerProxy::_testHandler(const Dictionary& words) {
    flow.log.warning("Pairing Test Handler: %@", words);
    for (const auto& [word, value] : words) {
        if (equalIgnoringCase(word, "status"))
            showStatus({});
        else if (const auto status = statusViewController())
            status->_testHandler(words);
    }
}
