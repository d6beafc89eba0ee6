/*
 * Gives the texts shown to the user for string keys and fills arguments into texts that have
 * places for them. A lookup tries the table here, then the texts of transfers, and at last hands
 * back the key, so a missing entry shows as its key. The two functions do not call each other: a
 * caller gets a text by its key and then passes it to the formatter if it has places. Neither
 * keeps any state between calls.
 */
#include "vuvidir/Localized.h"

#include <algorithm>
#include <utility>

#include "platform/values/Text.h"
#include "vuvidir/TransferTexts.h"

namespace {

// The search is linear, so the order carries no meaning, but of two entries with one key the later
// would never be found. Some texts have a "%@" for SFLocalizedFormat to fill, so a rewording has
// to keep it or the argument is lost. Some keys come in pairs that differ just in saying Wi-Fi or
// WLAN, or in whether a device or a person sends; the caller chooses between them, and a change to
// one usually belongs in both.
constexpr std::pair<std::string_view, std::string_view> localizable[] = {
    {"ACCEPT_BUTTON_TITLE", "Accept"},
    {"All...", "All…"},
    {"BUDLET_CASE_NAME", "Earbuds Case"},
    {"CALL_BUTTON_TITLE", "Call"},
    {"CANCEL_BUTTON_TITLE", "Cancel"},
    {"DECLINE_BUTTON_TITLE", "Decline"},
    {"DISMISS_BUTTON_TITLE", "Dismiss"},
    {"ENABLE_BUTTON_TITLE", "Enable"},
    {"FILES_APP_BUTTON_TITLE", "Files"},
    {"FILE_DEVICE_SENDING_REQUIRES_APP_TEXT", "%@ wants to send you a file that no app here opens."},
    {"FILE_PERSON_SENDING_REQUIRES_APP_TEXT", "%@ wants to send you a file that no app here opens."},
    {"GET_APP_BUTTON_TITLE", "Get App"},
    {"INSTALL_BUTTON_TITLE", "Install"},
    {"LEASH_ALERT_BODY", "%@ is no longer near."},
    {"LEASH_ALERT_TITLE", "Device Left Behind"},
    {"LINK_DEVICE_SENDING_REQUIRES_APP_TEXT", "%@ wants to send you a link that no app here opens."},
    {"LINK_PERSON_SENDING_REQUIRES_APP_TEXT", "%@ wants to send you a link that no app here opens."},
    {"LOCATERR_FRIENDS_TITLE", "Locaterr Friends"},
    {"Not Enough Space", "There is too little free space."},
    {"OK_BUTTON_TITLE", "OK"},
    {"OPEN_BUTTON_TITLE", "Open"},
    {"OPEN_WITH_APP_TEXT", "Open with…"},
    {"OPEN_WITH_FILES_APP_BUTTON_TITLE", "Open with Files"},
    {"PROX_AUTOFILL_MESSAGE", "Choose a saved password to sign in on the TV box."},
    {"PROX_AUTOFILL_SUBTITLE", "Password for TV Box"},
    {"REMOTE_BULLETIN_MESSAGE", "Type on the TV box with this device."},
    {"REMOTE_BULLETIN_MESSAGE_AUTOFILL", "Type or fill in a password on the TV box with this device."},
    {"REMOTE_BULLETIN_MESSAGE_OPEN", "Enter text for the TV box."},
    {"REMOTE_BULLETIN_SUBTITLE", "Keyboard for TV Box"},
    {"REMOTE_BULLETIN_SUBTITLE_AUTOFILL", "Keyboard and Passwords for TV Box"},
    {"ROOM_BASEMENT", "Basement"},
    {"ROOM_BATHROOM", "Bathroom"},
    {"ROOM_BEDROOM", "Bedroom"},
    {"ROOM_DINING_ROOM", "Dining Room"},
    {"ROOM_ENTERTAINMENT_ROOM", "Entertainment Room"},
    {"ROOM_GAME_ROOM", "Game Room"},
    {"ROOM_GARAGE", "Garage"},
    {"ROOM_GUEST_ROOM", "Guest Room"},
    {"ROOM_HOME_THEATER", "Home Theater"},
    {"ROOM_KITCHEN", "Kitchen"},
    {"ROOM_LIVING_ROOM", "Living Room"},
    {"ROOM_MASTER_BEDROOM", "Main Bedroom"},
    {"ROOM_OFFICE", "Office"},
    {"SAVE_TO_NIMBREL_DRIVE_BUTTON_TITLE", "Save to Nimbrel Drive"},
    {"TERMS_AGREE_BUTTON_TITLE", "Agree"},
    {"TERMS_DISAGREE_BUTTON_TITLE", "Disagree"},
    {"TRANSFER_FROM_IMPORT_FAILED_TEXT", "The items could not be opened, but they can be kept as files."},
    {"TRANSFER_FROM_MIXED_TYPES_TEXT", "Items of different kinds must be sent one kind at a time."},
    {"TURN_ON_BUTTON_TITLE", "Turn On"},
    {"UNLOCK_BLUETOOTH_DISABLED", "Turn on Bluetooth to unlock with your watch."},
    {"UNLOCK_CUFFIN_ALUMINUM", "Aluminium"},
    {"UNLOCK_CUFFIN_CERAMIC", "Ceramic"},
    {"UNLOCK_CUFFIN_LOCKED_BODY", "Put it on, unlock it, and try again."},
    {"UNLOCK_CUFFIN_LOCKED_ON_WRIST", "Your watch is locked. Unlock it first."},
    {"UNLOCK_CUFFIN_LOCKED_TITLE", "Your watch is locked."},
    {"UNLOCK_CUFFIN_NOT_SIGNED_IN_BODY", "Sign it in to this computer's account, and try again."},
    {"UNLOCK_CUFFIN_NOT_SIGNED_IN_TITLE", "Your watch is not signed in."},
    {"UNLOCK_CUFFIN_ROSE_GOLD", "Rose Gold"},
    {"UNLOCK_CUFFIN_STAINLESS_STEEL", "Stainless Steel"},
    {"UNLOCK_CUFFIN_WIFI_DISABLED", "Turn on your watch's Wi-Fi."},
    {"UNLOCK_CUFFIN_WLAN_DISABLED", "Turn on your watch's WLAN."},
    {"UNLOCK_CUFFIN_YELLOW_GOLD", "Yellow Gold"},
    {"UNLOCK_EXPIRED_TEXT", "Type this computer's passcode to unlock with your watch again."},
    {"UNLOCK_FAILED_COMMUNICATION_BODY", "See that the watch is on your wrist, unlocked and online, and try again."},
    {"UNLOCK_FAILED_COMMUNICATION_KEY_SYNC_BODY",
     "The two do not have each other's keys yet. Unlock your phone, wait a moment, and try again."},
    {"UNLOCK_FAILED_COMMUNICATION_TITLE", "This computer could not talk to your watch."},
    {"UNLOCK_INTERNET_SHARING", "Your watch cannot unlock this computer while it shares its internet connection."},
    {"UNLOCK_INTERNET_SHARING_SETUP_BODY", "Turn that off, and try again."},
    {"UNLOCK_INTERNET_SHARING_SETUP_TITLE", "This computer shares its internet connection."},
    {"UNLOCK_KEYCHAIN_MISMATCH_BODY", "Type the passcode that unlocks this computer."},
    {"UNLOCK_KEYCHAIN_MISMATCH_TITLE", "The passcode was not accepted."},
    {"UNLOCK_NEW_PROTOCOL_BODY", "Update this computer, and try again."},
    {"UNLOCK_NEW_PROTOCOL_TITLE", "This computer's system is too old for your watch."},
    {"UNLOCK_OLD_PROTOCOL_BODY", "Update the watch, and try again."},
    {"UNLOCK_OLD_PROTOCOL_TITLE", "Your watch's system is too old."},
    {"UNLOCK_OUT_OF_RANGE", "Your watch is too far away."},
    {"UNLOCK_PASSCODE_AND_WRIST_DETECTION_REQUIRED_BODY", "Turn both on, and try again."},
    {"UNLOCK_PASSCODE_AND_WRIST_DETECTION_REQUIRED_TITLE", "Your watch needs a passcode and wrist detection."},
    {"UNLOCK_PASSCODE_REQUIRED_BODY", "Give it one, and try again."},
    {"UNLOCK_PASSCODE_REQUIRED_TITLE", "Your watch needs a passcode."},
    {"UNLOCK_PELLIX_SIGN_IN_BODY", "Sign it in to this computer's account, let it sync, and try again."},
    {"UNLOCK_PELLIX_SIGN_IN_TITLE", "Your phone does not sync its keychain."},
    {"UNLOCK_PELLIX_UNLOCK_BODY", "Unlock the phone that is paired with your watch, and try again."},
    {"UNLOCK_PELLIX_UNLOCK_TITLE", "Your phone is locked."},
    {"UNLOCK_VANTOR_NOT_SIGNED_IN_BODY", "Sign it in to your watch's account, and try again."},
    {"UNLOCK_VANTOR_NOT_SIGNED_IN_TITLE", "This computer is not signed in."},
    {"UNLOCK_WIFI_BLUETOOTH_DISABLED", "Turn on Wi-Fi and Bluetooth to unlock with your watch."},
    {"UNLOCK_WIFI_DISABLED", "Turn on Wi-Fi to unlock with your watch."},
    {"UNLOCK_WLAN_BLUETOOTH_DISABLED", "Turn on WLAN and Bluetooth to unlock with your watch."},
    {"UNLOCK_WLAN_DISABLED", "Turn on WLAN to unlock with your watch."},
    {"UNLOCK_WRIST_DETECTION_REQUIRED_BODY", "Turn it on, and try again."},
    {"UNLOCK_WRIST_DETECTION_REQUIRED_TITLE", "Your watch needs wrist detection."},
    {"UNNAMED_PLACE", "a place"},
    {"VIEW_BUTTON_TITLE", "View"},
    {"WILL_TURN_OFF_PERSONAL_HOTSPOT_BODY", "Flicket cannot receive while Personal Hotspot is in use."},
    {"WILL_TURN_OFF_PERSONAL_HOTSPOT_TITLE", "Enabling Flicket turns off Personal Hotspot."},
    {"WILL_TURN_ON_BLUETOOTH_AND_WLAN_TITLE", "Flicket needs Bluetooth and WLAN. Turn them on?"},
    {"WILL_TURN_ON_BLUETOOTH_TITLE", "Flicket needs Bluetooth. Turn it on?"},
    {"WILL_TURN_ON_WLAN_TITLE", "Flicket needs WLAN. Turn it on?"},
};

}  // namespace

// Keys are compared exactly, letter case included. "OK_BUTTON_TITLE" gives "OK". An entry here
// hides one of the same key among the transfer texts, which are asked second.
std::string SFLocalizedStringForKey(std::string_view key) {
    for (const auto& [name, text] : localizable)
        if (name == key) return std::string(text);
    return transferTextForKey(key).value_or(std::string(key));
}

// Reads the format from the front and cuts off what it has handled, one place or one character a
// turn, until nothing is left. With the arguments "Ann" and "Bob", "%2$@ and %@" gives "Bob and
// Ann": the numbered place does not move the count of "%@" places. Arguments go straight to the
// output and are not scanned again, so a "%@" in a file's name stays as text.
std::string SFLocalizedFormat(std::string_view format, const std::vector<std::string>& arguments) {
    std::string text;
    for (std::size_t inOrder = 0; !format.empty();) {
        // Finds where the digits after the first character end: 2 for "%2$@", 1 for "%@". If they
        // run to the end of the text the search finds nothing, and the size is used instead, since
        // substr() throws for a start beyond the end.
        const std::size_t digitsEnd = std::min(format.find_first_not_of("0123456789", 1), format.size());
        const bool byPosition = format[0] == '%' && format.substr(digitsEnd).starts_with("$@");
        if (!byPosition && !format.starts_with("%@")) {
            // A "%" that starts no place also comes here, so "5% off" stays as it is. "%%" puts
            // out one "%" but removes both, or the second could start a place: "%%@" gives the
            // plain text "%@".
            text += format[0];
            format.remove_prefix(format.starts_with("%%") ? 2 : 1);
            continue;
        }
        // A number that cannot be parsed becomes 0, which names no argument.
        const std::size_t position =
            byPosition ? parseNumber<std::size_t>(format.substr(1, digitsEnd - 1)).value_or(0) : ++inOrder;
        // Places count from 1 and the vector from 0. With two arguments "%3$@" adds nothing, yet
        // the place is still cut off below.
        if (position >= 1 && position <= arguments.size()) text += arguments[position - 1];
        // Both forms end at their first "@", so this removes 2 characters for "%@" and 4 for
        // "%2$@".
        format.remove_prefix(format.find('@') + 1);
    }
    return text;
}
