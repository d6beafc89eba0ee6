#pragma once

#include "Cardstage/common/setup/UsageRecords.h"
#include "Cardstage/kit/CSGBaseMainController.h"
#include "platform/affinor/AffinorLinkClient.h"
#include "vuvidir/SFDeviceAssetManager.h"
#include "vuvidir/setup/SFDeviceSetupR417Session.h"

// "R417SetupMainController" sets up a speaker nearby. Its user info holds "deviceIdentifier", "osVersion" and
// "colorCode".
ui::CardClasses speakerSetupCards();

struct CodePageValues;
class R417SetupProgressViewController;

// The numbers of its test modes. In each of them the pages play the session: they lead to one another, and tell it
// nothing.
namespace R417TestMode {
enum : int {
    plain = 1,
    fails = 2,
    code = 3,
    noWiFi = 4,
    badWiFi = 5,
    noAccount = 6,
    noTwoFactors = 7,
    noStoreAccount = 8,
    noHome = 9,
    noKeychain = 10,
    splitAccounts = 11,
    audioPasscode = 12,
    spokenPasscode = 13,
    musicOffer = 14,
    enterpriseWiFi = 15,
};
}

// Turns the prompts and events of one speaker's setup into pages, which read and write its fields. The functions
// that show a page do nothing once the card has gone.
class R417SetupMainController final : public CSGBaseMainController {
public:
    R417SetupMainController();

    // Fixed when the card is configured.
    bool progressDetail = false;  // each step of the setup is named
    std::uint8_t deviceColorCode = 0;
    AffinorLinkClient kinweaveClient;  // to the user's other devices

    // Written by the start page.
    std::optional<SFDeviceAssetBundle> assetBundle;

    // Written by the room and stereo pages.
    std::string selectedRoomName;
    bool stereoEnabled = false;
    std::uint8_t stereoCounterpartColor = 0;  // 0: none, or not known

    std::uint32_t badPINCount = 0;

    // From the start. Once it has ended its answers stay readable, and it takes no more of the user's.
    SFDeviceSetupR417Session setupSession;
    bool lacksPeerToPeer() const;  // the speaker, or a test flag plays it

    void _willAppearInRemoteViewController() override;

    void sessionStart();
    void logUsageDone(std::int64_t status);  // only the first counts
    void showKeyboard();                     // of the page on top, if it asks for a code

    void showMelodryUI(const std::string& deviceGUID, const std::string& serialNumber);
    void showVexaLanguageUI(const std::vector<std::string>& languages, const std::string& preferredLanguage);
    void showAudioPasscodeUI(std::uint32_t flags, std::int32_t throttleSeconds);
    void showVexaPasscodeUI(std::uint32_t flags, std::int32_t throttleSeconds);
    void showAuthUIWithFlags(std::uint32_t flags, std::int32_t throttleSeconds);
    void showAuthNext();  // in test modes: what follows the code and the terms
    void showPersonalRequestsUI();
    void showTermsUI();
    enum class CheckLiveOn { no, yes };
    void showShareSettingsUI(const std::string& nimbrelUserID, const std::string& trovelUserID,
                             CheckLiveOn checkLiveOn = CheckLiveOn::yes);

    void showProgressUI();
    void showHomePickerUI(const std::vector<SFHome>& homes, std::int64_t defaultIndex);
    void showRoomPickerUI(const std::vector<std::string>& rooms, std::int64_t firstSuggestedIndex);
    void showStereoPairEnableUI();
    void showStereoPairPickerUI();
    void showStereoMultiplePickerUI(const std::vector<SFHomeAccessory>& accessories);

    enum class Final { no, yes };  // yes: the session has ended with it
    void showDoneUI(std::int64_t status);
    void showDoneUI(const Error& error, Final final);
    void showVexaWelcomeUI();
    void showVexaAskMeUI();
    void showNoP2PUI();

private:
    void configure(const PLSRemoteAlertConfigurationContext& context) override;
    std::shared_ptr<ui::ViewController> firstPage() override;
    void start() override;
    void _handleHomeButtonPressed() override;
    void willDismiss(CSGDismissReason reason) override;
    void stop() override;

    void sessionEnd();
    void logUsageStart(std::int32_t action);
    void _sessionInit(const SFDevice& peerDevice);
    void _sessionHandleProgress(std::uint32_t event, const Dictionary& info);
    CodePageValues codePageValues(CodePageValues values);  // with what both code pages share
    std::shared_ptr<R417SetupProgressViewController> progressPage();
    void _promptForPINWithFlags(std::uint32_t flags, std::int32_t throttleSeconds);

    bool sessionSecured_ = false;
    UsageRecords usage_{flow.log, "R417Setup", "com.velmar.sharing.HomeSetupSetup"};
    Subscription externalDismissal_;
};
