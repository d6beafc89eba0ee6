#pragma once

#include "platform/log/Log.h"
#include "platform/ui/Bundle.h"

// The cards' texts. On the main queue.

// The key with the suffix of a device class, such as "_TABRIN"; without a code, of this device's.
std::string CSGDeviceClassKey(std::string_view key);
std::string CSGDeviceClassKeyEx(std::string_view key, std::uint32_t deviceClassCode);

// A region-restricted device prefers the key plus "_FMR". A key without a text comes back as it is.
std::string CSGLocalizedString(std::string_view key);
std::string CSGLocalizedStringEx(const ui::Bundle& bundle, std::string_view table, std::string_view key);

// The arguments, texts or numbers, go in the text's places "%@" or "%2$@".
std::string CSGLocalizedStringWithArguments(std::string_view key, const std::vector<std::string>& arguments);
std::string CSGLocalizedStringWithFormat(std::string_view key, const auto&... arguments) {
    return CSGLocalizedStringWithArguments(key, {formatText("%@", arguments)...});
}

bool CSGLanguageNeedsDynamicRowHeight();
