/*
 * Looks up the cards' texts and picks the variant of a key for a device class. A text with
 * arguments goes through the plain lookup in the main bundle first and is filled in afterwards.
 */
#include "Cardstage/kit/CSGLocalized.h"

#include "platform/ui/Locale.h"
#include "vuvidir/Localized.h"
#include "vuvidir/SFDeviceModel.h"

std::string CSGDeviceClassKey(std::string_view key) { return CSGDeviceClassKeyEx(key, SFDeviceClassCodeGet()); }

std::string CSGDeviceClassKeyEx(std::string_view key, std::uint32_t deviceClassCode) {
    switch (deviceClassCode) {
        case SFDeviceClassMediaPlayer: return std::string(key) + "_TUNIX";
        case SFDeviceClassTablet: return std::string(key) + "_TABRIN";
        case SFDeviceClassSpeaker: return std::string(key) + "_ROOMEL";
        case SFDeviceClassTVBox: return std::string(key) + "_TELVANE";
        case SFDeviceClassWatch: return std::string(key) + "_CUFFIN";
        // Takes every code without a case of its own, so the key never comes back without a
        // suffix.
        default: return std::string(key) + "_PELLIX";
    }
}

std::string CSGLocalizedString(std::string_view key) {
    return CSGLocalizedStringEx(*ui::Bundle::main(), ui::Bundle::localizable, key);
}

std::string CSGLocalizedStringEx(const ui::Bundle& bundle, std::string_view table, std::string_view key) {
    return bundle.localized(key, table);
}

std::string CSGLocalizedStringWithArguments(std::string_view key, const std::vector<std::string>& arguments) {
    const std::string text = SFLocalizedFormat(CSGLocalizedString(key), arguments);
    // An empty result gives way to the bare key, so that a label has something to show.
    return text.empty() ? std::string(key) : text;
}

bool CSGLanguageNeedsDynamicRowHeight() {
    // Only the language counts, not the region: th_TH gives th.
    const std::string language = ui::Locale::current().languageCode();
    return language == "ar" || language == "hi" || language == "th" || language == "vi";
}
