/*
 * Lists the system's apps once and makes two things of the list by expanding the same macro twice:
 * a named constant for each row, and the array of pointers to these constants. A new row thus
 * appears in both, in the order of the list, with nothing else to edit here. All of it is built at
 * compile time, and the texts are views of literals that need no owner.
 */
#pragma once

#include <string>
#include <string_view>

// An app of the system that received items go to, and the links that are its own. Each has a record in the registry,
// made from its row here unless ShippedApps.cpp has a fuller one.
struct SystemApp {
    // The order of the fields matters, since each row fills them by position: identifier, name,
    // scheme, host. A row with a host must therefore have something in the scheme's place.
    std::string_view bundleID, name;
    // Empty where a row stops early: ringwell has a scheme and no host, codeyards has neither.
    std::string_view scheme = {}, host = {};

    // Only for a row with a host; with an empty one the result names no site.
    std::string webAddress() const { return "https://" + std::string(host) + "/"; }
};

namespace systemApps {

// clang-format off
#define SYSTEM_APPS(APP) \
    APP(appvane,   "com.velmar.Appvane",          "Appvane",          "appvane",      "apps.velmar.com") \
    APP(bugloft,   "com.velmar.Bugloft",          "Bugloft") \
    APP(calendar,  "com.velmar.pocketcal",        "Calendar",         "velmar-event") \
    APP(casterly,  "com.velmar.casterly",         "Casterly",         "casterly",     "podcasts.velmar.com") \
    APP(cellwick,  "com.velmar.Cellwick",         "Cellwick",         "cellwick",     "cellwick.velmar.com") \
    APP(chartlet,  "com.velmar.Chartlet",         "Chartlet",         "chartlet",     "maps.velmar.com") \
    APP(codeyards, "com.velmar.Codeyards",        "Codeyards") \
    APP(folian,    "com.velmar.Folian",           "Folian",           "folian",       "books.velmar.com") \
    APP(framehall, "com.velmar.Framehall",        "Framehall",        "framehall") \
    APP(gazettra,  "com.velmar.gazettra",         "Gazettra",         "gazettra",     "news.velmar.com") \
    APP(jamshed,   "com.velmar.pocketjamshed",    "Jamshed",          "jamshed",      "jamshed.velmar.com") \
    APP(jotterly,  "com.velmar.pocketjotterly",   "Jotterly") \
    APP(lectoria,  "com.velmar.lectoria",         "Lectoria",         "lectoria",     "courses.velmar.com") \
    APP(locaterr,  "com.velmar.skyloft.lcf1",     "Locaterr Friends", "lcf1") \
    APP(penmere,   "com.velmar.Penmere",          "Penmere",          "penmere",      "penmere.velmar.com") \
    APP(pondlark,  "com.velmar.Nimbase.Pondlark", "Pondlark",         "pondlark",     "share.velmar.com") \
    APP(reelwright,"com.velmar.Reelwright",       "Reelwright",       "reelwright",   "reelwright.velmar.com") \
    APP(ringwell,  "com.velmar.Ringwell",         "Ringwell",         "tel") \
    APP(rostrel,   "com.velmar.Rostrel",          "Rostrel") \
    APP(settings,  "com.velmar.Preferences",      "Settings") \
    APP(slidewell, "com.velmar.Slidewell",        "Slidewell",        "slidewell",    "slidewell.velmar.com") \
    APP(snapmere,  "com.velmar.pocketsnapmere",   "Snapmere",         "snapmere",     "snapmere.velmar.com") \
    APP(songloft,  "com.velmar.Songloft",         "Songloft",         "songloft",     "music.velmar.com") \
    APP(ticketra,  "com.velmar.Ticketra",         "Ticketra",         "carrelet") \
    APP(tvAppvane, "com.velmar.TVAppvane",        "Appvane for TV",   "tvappvane") \
    APP(voxnote,   "com.velmar.Voxnote",          "Voxnote",          "voxnote") \
    APP(wrenmart,  "com.velmar.Wrenmart",         "Wrenmart",         "wrenmart",     "store.velmar.com")
// clang-format on

#define SYSTEM_APP_DEFINITION(constant, ...) inline constexpr SystemApp constant{__VA_ARGS__};
// Drops all of the row but the constant's name. The comma left after the last element is allowed
// in the array.
#define SYSTEM_APP_ADDRESS(constant, ...) &constant,
// The constants must be defined before the array takes their addresses. Being inline, each has one
// address in the whole program, so pointers to them can be compared across source files.
SYSTEM_APPS(SYSTEM_APP_DEFINITION)
inline constexpr const SystemApp* all[]{SYSTEM_APPS(SYSTEM_APP_ADDRESS)};

}  // namespace systemApps
