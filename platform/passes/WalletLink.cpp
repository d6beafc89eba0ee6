/*
 * Takes a wallet link apart into route, components and query items, looks items up by name, and
 * turns the words of such links into numbers or back. Parsing works from the outside in: the
 * scheme, the removal of the literal, a check for blanks and control characters, the split at the
 * marks, and then the percent-decoding piece by piece. The lookups only read the query that
 * parsing has filled.
 */
#include "platform/passes/WalletLink.h"

#include <algorithm>

#include "platform/passes/WalletConstants.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

// One pass from left to right; what closes up after a removal is not searched again, so "aabb"
// without "ab" is "ab". An empty literal takes nothing out.
std::string withoutLiteral(std::string_view text, std::string_view literal) {
    std::string rest;
    for (std::size_t at; !literal.empty() && (at = text.find(literal)) != text.npos;
         text.remove_prefix(at + literal.size()))
        rest += text.substr(0, at);
    return rest += text;
}

// Takes all from the first mark on off the text, and answers that without the mark.
std::optional<std::string_view> cutOff(std::string_view& text, char mark) {
    const std::size_t at = text.find(mark);
    // Without the mark the text stays whole and the answer is nothing, which differs from the
    // empty tail of a text that ends in the mark.
    if (at == text.npos) return {};
    const std::string_view tail = text.substr(at + 1);
    text = text.substr(0, at);
    return tail;
}

// Counts from 1 to keep 0 free for an unknown word: "verify" among "send", "receive", "verify"
// gives 3.
std::uint64_t placeAmong(std::string_view word, std::initializer_list<std::string_view> words) {
    const auto found = std::ranges::find(words, word);
    return found == words.end() ? 0 : found - words.begin() + 1;
}

}  // namespace

std::optional<WalletLink> WalletLink::parse(std::string_view url, std::string_view webLiteral) {
    const std::string scheme = schemeOfURL(url);
    if (scheme != WalletPassURLScheme && scheme != WalletURLScheme) return {};
    const std::string text = withoutLiteral(url.substr(scheme.size()), webLiteral);
    if (!text.starts_with("://") ||
        std::ranges::any_of(text, [](unsigned char each) { return each <= ' ' || each == 0x7f; }))
        return {};

    // Pieces are decoded after the split, so that an escaped mark separates nothing.
    bool sound = true;
    // A piece that cannot be decoded becomes empty and clears `sound` for good, so the split can
    // run on and the link is refused once at the end.
    const auto decoded = [&](std::string_view piece) {
        const auto plain = percentUnescaped(piece);
        sound = sound && plain;
        return plain.value_or("");
    };
    // The order of the cuts matters: the fragment goes first, as it may hold "?" and "/", then the
    // query, which may hold "/". What is left in `rest` is the route.
    std::string_view rest = std::string_view(text).substr(3);
    // The fragment is decoded only to learn whether it is well-formed; its text is dropped.
    decoded(cutOff(rest, '#').value_or(""));
    const auto query = cutOff(rest, '?');
    const auto path = cutOff(rest, '/');

    WalletLink link{lowerAscii(decoded(rest))};
    // A path counts as soon as its slash is there, so "://pay/" has the one component "/". Doubled
    // slashes add nothing: "://pay/a//b" gives "/", "a", "b".
    if (path) link.components.push_back("/");
    for (const std::string& component : split(path.value_or(""), '/'))
        if (!component.empty()) link.components.push_back(decoded(component));
    for (const std::string& item : split(query.value_or(""), '&')) {
        std::string_view name = item;
        // An item without "=" keeps its name and gets an empty value; only the first "="
        // separates, so "a=b=c" has the value "b=c".
        const std::string_view value = cutOff(name, '=').value_or("");
        if (!item.empty()) link.query.push_back({decoded(name), decoded(value)});
    }
    if (!sound) return {};
    return link;
}

std::optional<std::string> WalletLink::firstNonEmpty(std::string_view name) const {
    for (const QueryItem& item : query)
        if (item.name == name && !item.value.empty()) return item.value;
    return {};
}

std::optional<std::string> WalletLink::lastNonEmpty(std::string_view name) const {
    for (auto item = query.rbegin(); item != query.rend(); ++item)
        if (item->name == name && !item->value.empty()) return item->value;
    return {};
}

// Takes the first item of that name even if its value is empty: for "a=&a=1" this gives "", where
// firstNonEmpty gives "1".
std::optional<std::string> WalletLink::first(std::string_view name) const {
    for (const QueryItem& item : query)
        if (item.name == name) return item.value;
    return {};
}

std::string WalletTransactionDetailsSensitiveURL(std::string_view serviceIdentifier,
                                                 std::string_view transactionIdentifier) {
    // The bank's identifier wins if both are given, and the name of the query item tells the
    // reader of the link which one it holds.
    const bool byService = !serviceIdentifier.empty();
    return std::string(WalletURLScheme) + "://" + WalletUserNotificationActionRouteViewTransaction + "?" +
           (byService ? WalletUserNotificationActionQueryItemServiceIdentifier
                      : WalletUserNotificationActionQueryItemTransactionIdentifier) +
           "=" + percentEscaped(byService ? serviceIdentifier : transactionIdentifier);
}

const char* WalletPaymentPassActionTypeToString(WalletPaymentPassActionType type) {
    return type == WalletPaymentPassActionType::addValue ? "add-value" : "renew";
}

std::uint64_t WalletFeatureIdentifierFromString(std::string_view text) { return placeAmong(text, {"peer", "card"}); }

std::uint64_t WalletPeerPaymentRegistrationFlowStateFromString(std::string_view text) {
    return placeAmong(text, {"send", "receive", "verify"});
}
