#include "Cardstage/NFCTagReader/NFCTagReaderMainController.h"

#include "Cardstage/NFCTagReader/NFCTagReaderScanViewController.h"
#include "platform/nfc/BrambleKonduAgent.h"
#include "platform/nfc/TagReaderProtocols.h"
#include "platform/queues/Program.h"

namespace {

constexpr Log tagReaderLog{"NFCTagReaderViewController"};

// What the client calls. The connection holds this, and so does not keep the card alive.
struct ExportedSheet final : SFNFCTagReaderUIInterface {
    void nfcTagScannedCount(std::int64_t count) override {
        if (const auto card = main.lock()) card->nfcTagScannedCount(count);
    }
    void setPurpose(std::string purpose) override {
        if (const auto card = main.lock()) card->setPurpose(std::move(purpose));
    }

    std::weak_ptr<NFCTagReaderMainController> main;
};

}  // namespace

NFCTagReaderMainController::NFCTagReaderMainController()
    : CSGBaseMainController({.log = tagReaderLog,
                             .pagebook = "NFCTagReader",
                             .name = "NFCTagReader",
                             .orientations = CardFlow::Orientations::current}) {}

void NFCTagReaderMainController::configure(const PLSRemoteAlertConfigurationContext& context) {
    purpose_ = userInfo.get("purpose", "");
    if (!context.konduEndpoint) return tagReaderLog.info("No Kondu endpoint (not starting Kondu agent)");
    startAgent(*context.konduEndpoint);
}

void NFCTagReaderMainController::startAgent(Endpoint endpoint) {
    tagReaderLog.info("Kondu agent starting");
    const auto sheet = std::make_shared<ExportedSheet>();
    sheet->main = std::static_pointer_cast<NFCTagReaderMainController>(shared_from_this());
    const auto lost = [this](const char* how) {
        return guard([this, how] {
            tagReaderLog.info("Kondu %s", how);
            dismissIfIdle();
        });
    };
    konduAgent_ =
        std::make_shared<BrambleKonduAgent>(Program::current().mainQueue, std::string(tagReaderLog.category), endpoint);
    konduAgent_->setExportedObject<SFNFCTagReaderUIInterface>(sheet);
    konduAgent_->interruptionHandler = lost("interrupted");
    konduAgent_->invalidationHandler = lost("invalidated");
    konduAgent_->activateWithCompletion([agent = konduAgent_.get()](const Error& error) {
        tagReaderLog.info("Kondu agent started: %@", error);
        agent->remoteObjectProxy<SFNFCTagReaderControllerInterface>()->uiActivatedWithCompletion(
            [](const Error& failure) {
                if (failure) return tagReaderLog.error("### UI activate failed: %@", failure);
                tagReaderLog.info("UI activated");
            });
    });
}

std::shared_ptr<ui::ViewController> NFCTagReaderMainController::firstPage() { return scanPage(); }

void NFCTagReaderMainController::stop() {
    tagReaderLog.info("Kondu agent UI invalidate");
    vcScan_ = vcIdle_ = nullptr;
    const auto agent = std::exchange(konduAgent_, nullptr);
    if (!agent) return;
    agent->remoteObjectProxy<SFNFCTagReaderControllerInterface>()->uiInvalidatedWithCompletion(
        [agent](const Error& error) {
            if (error.domain == kondu::errorDomain)
                tagReaderLog.error("### Kondu agent UI invalidate Kondu error: %@", error);
            else
                tagReaderLog.info("Kondu agent UI invalidated: %@", error);
            agent->invalidate();
        });
}

void NFCTagReaderMainController::nfcTagScannedCount(std::int64_t count) {
    tagReaderLog.info("nfcTagScannedCount: %ld, appeared: %d", count, appeared_);
    if (count < 1) return;
    tagCount_ = count;
    if (appeared_ && vcScan_)
        vcScan_->nfcTagScanned();
    else if (!std::exchange(readWaits_, true))
        uiOperationBegin();
}

void NFCTagReaderMainController::setPurpose(std::string text) {
    purpose_ = std::move(text);
    if (appeared_ && vcScan_) vcScan_->updatePurpose(purpose_);
}

void NFCTagReaderMainController::pageDidAppear(NFCTagReaderScanViewController& page) {
    appeared_ = true;
    page.updatePurpose(purpose_);
    if (tagCount_ < 1) return;
    tagReaderLog.info("Apply deferred tag scan");
    page.nfcTagScanned();
    if (std::exchange(readWaits_, false)) uiOperationEnd();
}

void NFCTagReaderMainController::uiOperationEnd() {
    if (--operationCount_ > 0 || !dismissPending_ || dismissing) return;
    tagReaderLog.info("Dismiss on final operation end");
    dismissPending_ = false;
    dismiss(CSGDismissReasonFinished);
}

void NFCTagReaderMainController::dismissIfIdle() {
    if (dismissing) return tagReaderLog.info("Ignoring dismissIfIdle because already dismissing");
    if (operationCount_ > 0) {
        tagReaderLog.info("Deferring dismiss with outstanding operations (%d)", operationCount_);
        dismissPending_ = true;
        return;
    }
    tagReaderLog.info("dismissIfIdle: is idle");
    dismiss(CSGDismissReasonFinished);
}

std::shared_ptr<NFCTagReaderScanViewController> NFCTagReaderMainController::scanPage() {
    using Page = NFCTagReaderScanViewController;
    if (!vcScan_) vcScan_ = newPage<Page>(compactVariant("Scan"), Page::Variant::scanning);
    return vcScan_;
}

void NFCTagReaderMainController::showScanUI() {
    tagReaderLog.info("ShowScanUI");
    show(scanPage());
}

void NFCTagReaderMainController::showIdleUI() {
    using Page = NFCTagReaderScanViewController;
    tagReaderLog.info("showIdleUI");
    if (!vcIdle_) vcIdle_ = newPage<Page>(compactVariant("Idle"), Page::Variant::idle);
    show(vcIdle_);
}

ui::CardClasses tagReaderCards() {
    return {ui::CardClasses::row<NFCTagReaderMainController>("NFCTagReaderMainController")};
}
