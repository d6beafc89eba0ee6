#include "vuvidir/Localized.h"

#include <utility>

namespace {

constexpr std::pair<std::string_view, std::string_view> localizable[] = {
    {"All...", "All…"},
    {"CANCEL_BUTTON_TITLE", "Cancel"},
    {"ENABLE_BUTTON_TITLE", "Enable"},
    {"TURN_ON_BUTTON_TITLE", "Turn On"},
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
    return std::string(key);
}
