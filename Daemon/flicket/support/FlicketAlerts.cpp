/*
 * Checks a condition and, if it holds, asks for the matching alert and answers true, whether or
 * not the alert could be shown. The names of the alerts that are up are kept per program, so a
 * second request while one is up adds none. The user's answer takes the name out again and may
 * lead to a settings page.
 */
#include "Daemon/flicket/support/FlicketAlerts.h"

#include <set>

#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/accounts/AccountStore.h"
#include "platform/alerts/UserAlerts.h"
#include "platform/queues/Program.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"

namespace {

// The texts are keys.
struct AlertKind {
    std::string_view name, message, defaultButton, otherButton, pageOfDefaultButton;
};

constexpr AlertKind missingAccount{"missing Velmar ID", "NO_VELMAR_ID_ACCOUNT_ALERT_TEXT", "OPEN_SETTINGS_BUTTON_TITLE",
                                   "CANCEL_BUTTON_TITLE", "settings:page=VELMAR_ACCOUNT&path=NIMBREL_SERVICE"};
constexpr AlertKind wirelessAutoria{"Wireless Autoria", "RECEIVER_WIRELESS_AUTORIA_HELP_TEXT", "OK_BUTTON_TITLE"};

struct ShowingAlerts {
    // Views are enough, as they point at the literals of the constants above.
    std::set<std::string_view> names;
};

void openSettings(std::string_view page) {
    // With no opener published in this program, the button has no further effect.
    if (const auto opener = Program::current().find<SettingsOpener>())
        Program::current().background([opener, page] { opener->openSensitiveURL(page); });
}

void showUnlessUp(const AlertKind& kind) {
    Program::current().mainQueue->assertCurrent();
    const auto showing = Program::current().shared<ShowingAlerts>();
    if (showing->names.contains(kind.name)) return;

    const UserAlert alert{SFLocalizedStringForKey("Flicket"), localizedFlicketStringForKey(kind.message),
                          localizedFlicketStringForKey(kind.defaultButton),
                          localizedFlicketStringForKey(kind.otherButton)};
    const auto shown = showUserAlert(alert, [showing, kind](UserAlert::Answer answer) {
        showing->names.erase(kind.name);
        // The wireless alert names no page, so its OK only clears the name.
        if (answer == UserAlert::Answer::defaultButton && !kind.pageOfDefaultButton.empty())
            openSettings(kind.pageOfDefaultButton);
    });
    // An alert that could not be put up leaves no name behind, so the next call tries again.
    if (shown)
        showing->names.insert(kind.name);
    else
        flicket_log.error("Couldn't put up the %{public}s alert! (error = %d)", kind.name, shown.error().code);
}

}  // namespace

bool showMissingVelmarIDAlertIfNeeded() {
    if (AccountStore().primaryAccount()) return false;
    showUnlessUp(missingAccount);
    return true;
}

bool showWirelessAutoriaAlertIfNeeded() {
    if (!SDStatusMonitor::sharedMonitor()->wirelessAutoria()) return false;
    showUnlessUp(wirelessAutoria);
    return true;
}
