#pragma once

#include <string_view>

// Opens every type, folders too, by keeping the item in Downloads.
inline constexpr std::string_view kFilesAppBundleID = "com.velmar.FileBrowser";
// Hands web links to the desktop's browser.
inline constexpr std::string_view kBrowserAppBundleID = "com.velmar.pocketroamly";

std::string_view shippedAppsPropertyList();
