/*
 * Leads the user from a start page through a code page to a result page, over a pairing session
 * with a nearby device. The start page's button calls pair(), the session's prompt handler brings
 * up the code page, and its completion handler the result. In test mode no session is made: a
 * delay of one second stands in for the prompt, and the code page reports an accepted code itself.
 * The callbacks are wrapped in guard, since they run later than the code that hands them over.
 */
#include "Cardstage/PINPair/PINPairMainController.h"

#include "Cardstage/common/CodePage.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/ResultPage.h"
#include "Cardstage/kit/StartPage.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFPINPairSession.h"

namespace {

constexpr Log pinPairLog{"PINPairViewController"};
// A bit in the test flags: 2 & 2 makes the test end in failure, while 1 & 2 gives 0 and lets it
// succeed.
constexpr std::uint64_t testFlagFail = 2;

using PINPairStartViewController = StartPage;
using PINPairAuthViewController = CodePage;
using PINPairDoneViewController = ResultPage;

class PINPairMainController final : public CSGBaseMainController {
public:
    PINPairMainController()
        : CSGBaseMainController({.log = pinPairLog,
                                 .logWord = "Proxy",
                                 .pagebook = "PINPair",
                                 .orientations = CardFlow::Orientations::current}) {}

private:
    std::shared_ptr<ui::ViewController> firstPage() override {
        return newPage<PINPairStartViewController>(ui::Pagebook::startPage,
                                                   StartPageValues{.button = "pairButton",
                                                                   .action = "handlePairButton",
                                                                   .buttonLogText = "Pair button",
                                                                   .started = guard([this] { pair(); })});
    }

    // Drops the session with the card, and with it the handlers it holds.
    void stop() override { pairingSession_ = nullptr; }

    void pair() {
        if (isInTestMode()) {
            Program::current().mainQueue->after(1s, guard([this] { showAuthUIWithFlags(0, -1); }));
            return;
        }
        SFDevice peer;
        // A card raised without an identifier still starts a session, with a default Uuid; the
        // failure then comes through the completion handler.
        peer.identifier = deviceIdentifier.value_or(Uuid());
        peer.osVersion = userInfo.get("osVersion", std::uint8_t{0});
        _startPairing(peer);
    }

    void _startPairing(const SFDevice& peer) {
        pinPairLog.info("Start pairing with %@", peer.identifier);
        pairingSession_ = std::make_unique<SFPINPairSession>();
        pairingSession_->peerDevice = peer;
        pairingSession_->completionHandler = guard([this](const Error& error) {
            pinPairLog.info("Pairing completed: %@", error);
            pairingSession_ = nullptr;
            showDoneUI(error.code);
        });
        pairingSession_->promptForPINHandler = guard([this](std::uint32_t flags, std::int32_t throttleSeconds) {
            pinPairLog.info("Prompt for PIN: 0x%X, %d throttle seconds", flags, throttleSeconds);
            showAuthUIWithFlags(flags, throttleSeconds);
        });
        // The peer and both handlers are set before this, so that no event of the session finds
        // them missing.
        pairingSession_->activate();
    }

    void showAuthUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds) {
        promptForCode<PINPairAuthViewController>(
            "Auth", flags, throttleSeconds,
            CodePageValues{
                .hidesInfoWhileChecking = true,
                .tryCode = guard([this](const std::string& pin) {
                    // There is no session in test mode, nor after completion has cleared it.
                    if (pairingSession_) pairingSession_->clientTryPIN(pin);
                }),
                .testCodeAccepted =
                    guard([this] { showDoneUI(testMode.flags & testFlagFail ? int{kSFStatusTimeout} : 0); }),
            });
    }

    void showDoneUI(std::int64_t status) {
        pinPairLog.info("Show done UI: %d", status);
        // With no vcNav there is nowhere to show the result.
        if (!vcNav) return;
        // Only the first row names a status, 0; the row without any serves the other statuses,
        // such as a timeout.
        const auto done =
            pageNamed<PINPairDoneViewController>("Done", std::vector<ResultRow>{
                                                             {.statuses = {0}, .image = ResultPage::successSign()},
                                                             {.title = "PAIR_FAILED",
                                                              .info = "PAIR_FAILED_INFO",
                                                              .button = "OK_BUTTON_TITLE",
                                                              .image = ResultPage::failureSign()},
                                                         });
        done->setStatus(status);
        show(done);
    }

    std::unique_ptr<SFPINPairSession> pairingSession_;
};

}  // namespace

ui::CardClasses pinPairCards() { return {ui::CardClasses::row<PINPairMainController>("PINPairMainController")}; }
