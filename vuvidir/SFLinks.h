#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// What the links of the system's own apps say. Each has a web form, "https://HOST/PATH", and a form in the app's
// scheme, "SCHEME://PATH" (platform/apps/SystemApps.h). Safe for a stranger's.

// The store's: the path begins with "album", "movie", "tv-season", "audiobook" or "ringtone".
enum class SFTrovelStoreLinkKind : std::int64_t { other, music, movie, tvShow, audiobook, ringtone };
SFTrovelStoreLinkKind SFTrovelStoreLinkType(std::string_view url);

// An office app's: "document/ID#NAME". Neither answers anything for another link.
std::optional<std::string> SFWorkletLinkToAppName(std::string_view url);  // in lower case
std::optional<std::string> SFWorkletLinkToDocumentName(std::string_view url);
inline bool SFIsWorkletLink(std::string_view url) { return SFWorkletLinkToAppName(url).has_value(); }

bool SFIsSlidewellLiveLink(std::string_view url);  // the presentation app's: "live/ID"

// A shared document's: "APP/ID#NAME".
std::optional<std::string> SFSharedNimbrelDocumentsLinkToAppName(std::string_view url);
std::optional<std::string> SFSharedNimbrelDocumentsLinkToFileName(std::string_view url);

bool SFIsLocaterrFriendsLink(std::string_view scheme);  // in lower case

// The number of a "tel:" link; one of North America in its usual groups.
std::string SFFormattedPhoneNumber(std::string_view url);
