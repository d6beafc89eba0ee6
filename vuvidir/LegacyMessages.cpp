/*
 * Converts operation results between the form used inside a program and the form that travels in a
 * legacy message. Both directions go through convertAll, which applies a converter to each key:
 * nodes are archived and unarchived, errors are rewritten as plain dictionaries, and other values
 * pass unchanged unless they are live objects. A null from a converter means the entry is left
 * out, so the other side sees a missing key and not a null.
 */
#include "vuvidir/LegacyMessages.h"

#include "platform/values/Archive.h"
#include "vuvidir/SFNode.h"

namespace legacy {
namespace {

constexpr std::string_view codeKey = "Code", domainKey = "Domain", userInfoKey = "UserInfo";
constexpr std::string_view descriptionKey = "LocalizedDescription";

bool holdsNode(std::string_view key) { return key == kSFOperationNodeKey || key == kSFOperationSenderNodeKey; }

// The text travels inside UserInfo: code -4 of "SFOperation" becomes Code -4, Domain "SFOperation"
// and a UserInfo with its text as "LocalizedDescription".
Value errorToMessage(const Value& value) {
    const auto error = unarchive<Error>(value);
    if (!error) return {};
    Dictionary userInfo{{descriptionKey, error->text}};
    for (const auto& [key, detail] : error->userInfo)
        if (!unarchive<Error>(detail)) userInfo[key] = detail;  // an underlying error stays in the daemon
    return Dictionary{{codeKey, error->code}, {domainKey, error->domain}, {userInfoKey, std::move(userInfo)}};
}

Value errorFromMessage(const Value& value) {
    const auto* fields = value.as<Dictionary>();
    if (!fields) return {};
    Error error{fields->get(domainKey, ""), fields->get(codeKey, std::int64_t{0})};
    error.userInfo = fields->get(userInfoKey, Dictionary{});
    error.text = error.userInfo.get(descriptionKey, "");
    // The description has just become the error's text; left here, it would stand in the error
    // twice.
    error.userInfo.erase(descriptionKey);
    return error ? archive(error) : Value();
}

Dictionary convertAll(const Dictionary& results, Value (*convert)(std::string_view, const Value&)) {
    std::vector<Entry> entries;
    for (const auto& [key, value] : results)
        if (Value converted = convert(key, value); !converted.isNull()) entries.emplace_back(key, std::move(converted));
    return Dictionary(std::move(entries));
}

}  // namespace

Value toMessageValue(std::string_view key, const Value& value) {
    if (holdsNode(key)) {
        const auto node = value.object<SFNode>();
        return node ? archive(*node) : Value();
    }
    if (key == kSFOperationErrorKey) return errorToMessage(value);
    // Live objects are held back; a node gets across only because its key is handled above.
    return value.as<LiveObject>() ? Value() : value;
}

Value fromMessageValue(std::string_view key, const Value& value) {
    if (holdsNode(key)) return unarchiveNode(value);
    if (key == kSFOperationErrorKey) return errorFromMessage(value);
    return value.as<LiveObject>() ? Value() : value;
}

Dictionary eventMessage(SFOperationEvent event, const Dictionary& results) {
    return {{eventsKey, static_cast<std::uint64_t>(event)}, {resultsKey, convertAll(results, toMessageValue)}};
}

Dictionary resultsIn(const Dictionary& eventMessage) {
    return convertAll(eventMessage.get(resultsKey, Dictionary{}), fromMessageValue);
}

}  // namespace legacy
