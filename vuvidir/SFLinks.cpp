/*
 * Sorts links by the app they belong to and takes the section and the name out of them. Most
 * functions hand the URL and an app to partsOfLink() and then compare or return its parts, so the
 * rules for a match stand in one place; a link that does not match gives empty parts. Phone
 * numbers and the friends scheme do not pass through it.
 */
#include "vuvidir/SFLinks.h"

#include "platform/apps/SystemApps.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

struct LinkParts {
    std::string section;  // the first step of the path; empty for another app's link
    std::optional<std::string> name;
};

bool skip(std::string_view& url, std::string_view start) {
    if (!equalIgnoringCase(url.substr(0, start.size()), start)) return false;
    url.remove_prefix(start.size());
    return true;
}

LinkParts partsOfLink(const std::string_view url, const SystemApp& app) {
    std::string_view path = url;
    // The slash right after the host keeps out longer hosts: a dot or an @ in its place ends the
    // match. A failed try may have cut path already, so the second form starts again from url.
    if (!skip(path, "https://") || !skip(path, app.host) || !skip(path, "/")) {
        path = url;
        if (!skip(path, app.scheme) || !skip(path, "://")) return {};
    }
    const std::size_t mark = path.find('#');
    const bool isNamed = mark != path.npos && mark + 1 < path.size();
    const auto name = isNamed ? percentUnescaped(path.substr(mark + 1)) : std::nullopt;
    return {std::string(path.substr(0, path.find_first_of("/?#"))), name && isUtf8(*name) ? name : std::nullopt};
}

const SystemApp* workletAppOf(std::string_view url) {
    for (const SystemApp* app : {&systemApps::penmere, &systemApps::cellwick, &systemApps::slidewell})
        if (partsOfLink(url, *app).section == "document") return app;
    return nullptr;
}

}  // namespace

SFTrovelStoreLinkKind SFTrovelStoreLinkType(std::string_view url) {
    using enum SFTrovelStoreLinkKind;
    constexpr std::pair<std::string_view, SFTrovelStoreLinkKind> sections[] = {
        {"album", music}, {"movie", movie}, {"tv-season", tvShow}, {"audiobook", audiobook}, {"ringtone", ringtone}};
    for (const SystemApp* app : {&systemApps::wrenmart, &systemApps::songloft})
        for (const auto& [section, kind] : sections)
            if (partsOfLink(url, *app).section == section) return kind;
    return other;
}

std::optional<std::string> SFWorkletLinkToAppName(std::string_view url) {
    const SystemApp* app = workletAppOf(url);
    return app ? std::optional(lowerAscii(app->name)) : std::nullopt;
}

std::optional<std::string> SFWorkletLinkToDocumentName(std::string_view url) {
    const SystemApp* app = workletAppOf(url);
    return app ? partsOfLink(url, *app).name : std::nullopt;
}

bool SFIsSlidewellLiveLink(std::string_view url) { return partsOfLink(url, systemApps::slidewell).section == "live"; }

std::optional<std::string> SFSharedNimbrelDocumentsLinkToAppName(std::string_view url) {
    const std::string name = partsOfLink(url, systemApps::pondlark).section;
    return name.empty() ? std::nullopt : std::optional(name);
}

std::optional<std::string> SFSharedNimbrelDocumentsLinkToFileName(std::string_view url) {
    return partsOfLink(url, systemApps::pondlark).name;
}

bool SFIsLocaterrFriendsLink(std::string_view scheme) { return scheme == systemApps::locaterr.scheme; }

std::string SFFormattedPhoneNumber(std::string_view url) {
    constexpr std::size_t northAmericanSize = 12;
    // Without a colon find() gives npos, and npos + 1 wraps to 0, so nothing is removed.
    url.remove_prefix(url.find(':') + 1);
    // Parameters are cut before the digits are picked, or the 5 of ;ext=5 would join the number.
    const std::string text = percentUnescaped(url.substr(0, url.find_first_of(";?"))).value_or("");
    std::string number;
    for (const char letter : text)
        if (std::string_view("0123456789+*#,").find(letter) != text.npos) number += letter;
    // Twelve characters are +1 and ten more: +18005550100 becomes +1 (800) 555-0100.
    if (!number.starts_with("+1") || number.size() != northAmericanSize) return number;
    return "+1 (" + number.substr(2, 3) + ") " + number.substr(5, 3) + "-" + number.substr(8);
}
