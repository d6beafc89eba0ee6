/*
 * Turns the user's answer about personal requests into one boolean for the session. Agreeing runs
 * a chain of checks in a fixed order: the class of this device, then which device is the me
 * device, then whether the voice assistant is on. Each check either ends in answer() or shows an
 * alert whose buttons end there or carry the chain on. Nothing is kept in the page between steps,
 * as each one reads the facts anew. In test mode both buttons open the terms page and the session
 * hears nothing.
 */
#include "Cardstage/R417Setup/R417SetupPersonalRequestsViewController.h"

#include "Cardstage/kit/CSGLocalized.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/AlertController.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

// Values of the fact `me-device` that are no device's name.
constexpr std::string_view noMeDevice = "none", unknownMeDevice = "unreachable";

}  // namespace

R417SetupPersonalRequestsViewController::R417SetupPersonalRequestsViewController(ui::Page page)
    : R417SetupPage(std::move(page), "PersonalRequests") {
    this->page.on("handleAgreeButton", [this] { handleAgreeButton(); });
    this->page.on("handleSkipButton", [this] {
        log().info("PersonalRequests Skip button");
        isInTestMode() ? mainController()->showTermsUI() : answer(false);
    });
}

void R417SetupPersonalRequestsViewController::answer(bool enabled) const {
    tellSession([enabled](auto& session) { session.personalRequestsEnabled(enabled); });
}

void R417SetupPersonalRequestsViewController::handleAgreeButton() {
    log().info("PersonalRequests Agree button");
    if (isInTestMode()) return mainController()->showTermsUI();
    // Agreeing on anything but a phone still counts as a no, and no alert explains it.
    if (SFDeviceClassCodeGet() != SFDeviceClassPhone) return answer(false);

    log().info("PersonalRequests get me device");
    const std::string meDevice = Facts().get(facts::meDevice);
    // This marker has to be caught before the name comparison below, or it would be taken for
    // another device's name and end up in the alert.
    if (meDevice == unknownMeDevice) {
        log().fault("### PersonalRequests get me device failed");
        return answer(false);
    }
    // With "Phone A" as the fact and "Phone B" as this device's name, neither test holds and the
    // user is asked to switch. The fact "none" falls through in the same way, and the call below
    // keeps that marker out of the message.
    if (meDevice.empty() || meDevice == Facts().get(facts::deviceName)) {
        log().info("PersonalRequests me device is this device");
        return _vexaCheck();
    }
    log().info("PersonalRequests ask user to switch me device");
    _showMeDeviceSwitchAlertWithDevice(meDevice == noMeDevice ? "" : meDevice);
}

void R417SetupPersonalRequestsViewController::_showMeDeviceSwitchAlertWithDevice(const std::string& currentDevice) {
    const std::string key = CSGDeviceClassKey(currentDevice.empty() ? "ME_DEVICE_SWITCH_MESSAGE_FORMAT_NO_CURRENT"
                                                                    : "ME_DEVICE_SWITCH_MESSAGE_FORMAT");
    const std::string message = CSGLocalizedStringWithFormat(key, Facts().get(facts::deviceName), currentDevice);
    // The assistant check comes after the switch, because agreeing needs both. Declining here
    // answers no without asking about the assistant.
    const Task useThisDevice = guard([this] {
        log().info("Me Switch alert: Use button");
        if (const Error error = Facts().set(facts::meDevice, "").error())
            log().fault("### Me Switch failed: %@", error);
        else
            log().info("Me Switch succeeded");
        _vexaCheck();
    });
    const Task notNow = guard([this] {
        log().info("Me Switch alert: Not Now button");
        answer(false);
    });
    presentViewController(ui::makeAlert(CSGLocalizedString("ME_DEVICE_SWITCH_TITLE"), message,
                                        {{.title = CSGLocalizedString("DONT_ENABLE_BUTTON"),
                                          .handler = notNow,
                                          .style = ui::AlertAction::Style::cancel},
                                         {.title = CSGLocalizedString(CSGDeviceClassKey("USE_THIS_DEVICE_BUTTON")),
                                          .handler = useThisDevice,
                                          .preferred = true}}),
                          ui::Animated::yes);
}

void R417SetupPersonalRequestsViewController::_vexaCheck() {
    // Either of the two facts is enough. The alert appears only when both are off, and its Turn On
    // button sets the assistant alone, leaving the wake phrase as it was.
    if (Facts().get(facts::voiceAssistant) || Facts().get(facts::wakePhrase)) return answer(true);

    const Task turnOn = guard([this] {
        log().info("Vexa Off alert: Turn On button");
        if (const Error error = Facts().set(facts::voiceAssistant, true).error())
            log().fault("### Turning Vexa on failed: %@", error);
        answer(true);
    });
    const Task dontEnable = guard([this] {
        log().info("Vexa Off alert: Don't Enable button");
        answer(false);
    });
    presentViewController(
        ui::makeAlert(CSGLocalizedString(CSGDeviceClassKey("VEXA_OFF_TITLE")),
                      CSGLocalizedString(CSGDeviceClassKey("VEXA_OFF_MESSAGE")),
                      {{.title = CSGLocalizedString("DONT_ENABLE_BUTTON"),
                        .handler = dontEnable,
                        .style = ui::AlertAction::Style::cancel},
                       {.title = CSGLocalizedString("TURN_ON_BUTTON"), .handler = turnOn, .preferred = true}}),
        ui::Animated::yes);
}
