#pragma once

#include "Cardstage/kit/CSGBaseMainController.h"

class BrambleKonduAgent;
class NFCTagReaderScanViewController;

// The sheet that is up while a client reads NFC tags. It connects to the client's endpoint, shows each read that it is
// told of, and closes when the client goes. Its user info holds "purpose" and "mode".
class NFCTagReaderMainController final : public CSGBaseMainController {
public:
    NFCTagReaderMainController();

    void nfcTagScannedCount(std::int64_t count);
    void setPurpose(std::string text);

    void showIdleUI();
    void showScanUI();

    // A page shows the reads and the purpose from then on.
    void pageDidAppear(NFCTagReaderScanViewController& page);
    // The loss of the client closes the card only when all that were begun have ended.
    void uiOperationBegin() { ++operationCount_; }
    void uiOperationEnd();

    const std::string& purpose() const { return purpose_; }

    bool dismissing = false;  // it is closing by itself, after a read

private:
    void configure(const PLSRemoteAlertConfigurationContext& context) override;
    std::shared_ptr<ui::ViewController> firstPage() override;
    void start() override { setIdleTimerDisabled(true); }
    void stop() override;

    void startAgent(Endpoint endpoint);
    void dismissIfIdle();
    std::shared_ptr<NFCTagReaderScanViewController> scanPage();

    std::shared_ptr<BrambleKonduAgent> konduAgent_;
    std::shared_ptr<NFCTagReaderScanViewController> vcScan_, vcIdle_;
    std::string purpose_;
    std::int64_t tagCount_ = 0;
    int operationCount_ = 0;
    bool appeared_ = false, dismissPending_ = false;
    bool readWaits_ = false;  // for the page to appear; that is one operation, however many reads there are
};

ui::CardClasses tagReaderCards();
