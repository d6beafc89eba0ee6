#include "vuvidir/Localized.h"

#include <algorithm>
#include <utility>

#include "platform/values/Text.h"
#include "vuvidir/TransferTexts.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> localizable[] = {
    {"ACCEPT_BUTTON_TITLE", "Accept"},
    {"All...", "All…"},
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
    {"SAVE_TO_NIMBREL_DRIVE_BUTTON_TITLE", "Save to Nimbrel Drive"},
    {"TRANSFER_FROM_IMPORT_FAILED_TEXT", "The items could not be opened, but they can be kept as files."},
    {"TRANSFER_FROM_MIXED_TYPES_TEXT", "Items of different kinds must be sent one kind at a time."},
    {"TURN_ON_BUTTON_TITLE", "Turn On"},
    {"UNNAMED_PLACE", "a place"},
    {"VIEW_BUTTON_TITLE", "View"},
    {"WILL_TURN_OFF_PERSONAL_HOTSPOT_BODY", "Flicket cannot receive while Personal Hotspot is in use."},
    {"WILL_TURN_OFF_PERSONAL_HOTSPOT_TITLE", "Enabling Flicket turns off Personal Hotspot."},
    {"WILL_TURN_ON_BLUETOOTH_AND_WLAN_TITLE", "Flicket needs Bluetooth and WLAN. Turn them on?"},
    {"WILL_TURN_ON_BLUETOOTH_TITLE", "Flicket needs Bluetooth. Turn it on?"},
    {"WILL_TURN_ON_WLAN_TITLE", "Flicket needs WLAN. Turn it on?"},
};

}  // namespace

std::string SFLocalizedStringForKey(std::string_view key) {
    for (const auto& [name, text] : localizable)
        if (name == key) return std::string(text);
    return transferTextForKey(key).value_or(std::string(key));
}

std::string SFLocalizedFormat(std::string_view format, const std::vector<std::string>& arguments) {
    std::string text;
    for (std::size_t inOrder = 0; !format.empty();) {
        const std::size_t digitsEnd = std::min(format.find_first_not_of("0123456789", 1), format.size());
        const bool byPosition = format[0] == '%' && format.substr(digitsEnd).starts_with("$@");
        if (!byPosition && !format.starts_with("%@")) {
            text += format[0];
            format.remove_prefix(format.starts_with("%%") ? 2 : 1);
            continue;
        }
        const std::size_t position =
            byPosition ? parseNumber<std::size_t>(format.substr(1, digitsEnd - 1)).value_or(0) : ++inOrder;
        if (position >= 1 && position <= arguments.size()) text += arguments[position - 1];
        format.remove_prefix(format.find('@') + 1);
    }
    return text;
}
