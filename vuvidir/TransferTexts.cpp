#include "vuvidir/TransferTexts.h"

namespace {

// What the sentence calls the items. A kind "WITH_TITLE" is always a single item.
constexpr std::pair<std::string_view, std::string_view> kinds[] = {
    {"", "something"},
    {"_GENERIC_FILE", "a file"},
    {"_GENERIC_FILE_PLURAL", "%2$@ files"},
    {"_GENERIC_FILE_WITH_TITLE", "%2$@"},
    {"_GENERIC_LINK", "a link for %2$@"},
    {"_GENERIC_LINK_PLURAL", "%2$@ links for %3$@"},
    {"_PDF", "a PDF document"},
    {"_PDF_PLURAL", "%2$@ PDF documents"},
    {"_WEBSITE", "a web link"},
    {"_WEBSITE_PLURAL", "%2$@ web links"},
    {"_WEBSITE_WITH_TITLE", "a link to %2$@"},
};

struct Sentence {
    std::string_view ending, beforeItems, afterItems;
};

constexpr Sentence sentences[] = {
    {"_TEXT", "%1$@ wants to send you ", "."},
    {"_IN_PROGRESS_TEXT", "Receiving ", " from %1$@."},
    {"_COMPLETED_TEXT", "Received ", " from %1$@."},
};

// These name no items.
constexpr std::pair<std::string_view, std::string_view> badEnds[] = {
    {"_CANCELED_TEXT", "The transfer from %1$@ was cancelled."},
    {"_FAILED_TEXT", "The transfer from %1$@ failed."},
};

bool skip(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

}  // namespace

std::optional<std::string> transferTextForKey(std::string_view key) {
    if (!skip(key, "TRANSFER_FROM_DEVICE") && !skip(key, "TRANSFER_FROM_PERSON")) return {};
    for (const auto& [ending, text] : badEnds)
        if (key == ending) return std::string(text);

    for (const auto& [kind, items] : kinds) {
        std::string_view ending = key;
        if (!skip(ending, kind)) continue;
        for (const Sentence& sentence : sentences)
            if (ending == sentence.ending)
                return std::string(sentence.beforeItems).append(items).append(sentence.afterItems);
    }
    return {};
}
