#include "Cardstage/PasswordSharing/PasswordSharingPages.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFUtilities.h"

namespace {

constexpr std::string_view sampleNetwork = "WiFiNetwork", samplePerson = "Robin Alder", sampleDevice = "Kitchen Tablet";

// Some regions have another word for Wi-Fi.
std::string regional(std::string key) { return SFIsFennamoorDevice() ? key + "_WLAN" : key; }

std::vector<ResultRow> outcomesOfShare(bool hotspot) {
    return {{.statuses = {0}, .title = "COMPLETE", .button = "DONE", .image = ResultPage::successSign()},
            {.title = hotspot ? "HOTSPOT_SHARING_FAILED_TITLE" : "WIFI_SHARING_FAILED_TITLE",
             .button = "OK_BUTTON_TITLE",
             .image = ResultPage::failureSign()}};
}

}  // namespace

PasswordSharingStartViewController::PasswordSharingStartViewController(ui::Page page, PasswordRequest request,
                                                                       Task allowed)
    : StartPage(std::move(page), {.button = "acceptButton",
                                  .action = "handleAllowButtonPressed",
                                  .buttonLogText = "Allow button",
                                  .started = std::move(allowed),
                                  .staysClosable = StartPageValues::StaysClosable::byTapOutside}),
      request_(std::move(request)),
      touchDelayTimer_(Program::current().mainQueue, [this] { touchDelayActive_ = false; }) {
    this->page.on("handleAllowButtonPressed", [this] { handleAllowButtonPressed(); });
}

void PasswordSharingStartViewController::viewWillAppear() {
    StartPage::viewWillAppear();
    request_.hotspot ? configureUIElementsForHotspot() : configureUIElementsDefault();
}

void PasswordSharingStartViewController::viewDidAppear() {
    StartPage::viewDidAppear();
    if (!request_.autoGrant) return;
    log().info("Automatically granting pw from pref");
    handleAllowButtonPressed();
}

void PasswordSharingStartViewController::configureUIElementsDefault() {
    const bool isLong = request_.testMode == 7;
    titleLabel_.setText(CSGLocalizedString(isLong ? "WIFI_SHARING_TITLE_LONG" : regional("WIFI_SHARING_TITLE")));
    detailLabel_.setText(isLong ? CSGLocalizedString("WIFI_SHARING_DETAIL_LONG") : detailOfNetwork());
}

std::string PasswordSharingStartViewController::detailOfNetwork() const {
    std::string_view network = request_.requestSSID, name = request_.peerDisplayName;
    if (request_.testMode == 2 || request_.testMode == 6) {
        network = sampleNetwork;
        name = request_.displayNameIsDevice ? sampleDevice : samplePerson;
    }
    if (network.empty()) log().error("### No network name?");
    if (network.empty() || name.empty()) return CSGLocalizedString(regional("WIFI_SHARING_DETAIL_GENERIC"));
    const std::string key = regional("WIFI_SHARING_DETAIL_FORMAT");
    return CSGLocalizedStringWithFormat(request_.displayNameIsDevice ? key + "_DEVICE" : key, network, name);
}

void PasswordSharingStartViewController::configureUIElementsForHotspot() {
    const std::string_view name =
        request_.testMode == 4 || request_.testMode == 5 ? samplePerson : std::string_view(request_.peerDisplayName);
    ui::ImageView(page, "imageView").setImage(ui::Image::named("Hotspot.png"));
    titleLabel_.setText(CSGLocalizedString("HOTSPOT_SHARING_TITLE"));
    detailLabel_.setText(name.empty() ? CSGLocalizedString(regional("WIFI_SHARING_DETAIL_GENERIC"))
                                      : CSGLocalizedStringWithFormat("HOTSPOT_SHARING_DETAIL_FORMAT", name));
    activityLabel_.setText(CSGLocalizedString("HOTSPOT_SHARING_ACTIVITY"));
    acceptButton_.setTitle(CSGLocalizedString("HOTSPOT_SHARING_BUTTON"));
}

void PasswordSharingStartViewController::handleAllowButtonPressed() {
    containerView.setSwipeDismissible(false);
    if (touchDelayActive_ && !request_.autoGrant)
        return log().info("Touch delay is active, ignoring allow button press");
    handleStartButton();
}

PasswordConveyDoneViewController::PasswordConveyDoneViewController(ui::Page page, bool hotspot, Task close)
    : ResultPage(std::move(page), outcomesOfShare(hotspot),
                 {.title = formatText("%s Vuvidir: Share failed", hotspot ? "Hotspot" : "WiFi"),
                  .componentName = "WiFi Password Vuvidir"}),
      hotspot_(hotspot),
      close_(std::move(close)) {}

void PasswordConveyDoneViewController::fill() {
    ResultPage::fill();
    std::string key = hotspot_ ? "HOTSPOT_SHARING" : "WIFI_SHARING";
    key += status() == 0 ? "_SUCCESS_DETAIL" : IsVelmarInternalBuild() ? "_FAILED_DETAIL_FORMAT" : "_FAILED_DETAIL";
    std::string info = CSGLocalizedStringWithFormat(hotspot_ ? key : regional(key), status());
    if (!hotspot_ && duration > 0 && IsVelmarInternalBuild())
        info += formatText(" (internal: Duration = %f)", duration);
    infoLabel.setText(info);
}
