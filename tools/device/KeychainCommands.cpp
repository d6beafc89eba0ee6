#include "tools/device/KeychainCommands.h"

#include "platform/keychain/KeychainItem.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/SecretInput.h"

namespace {

constexpr std::pair<std::string_view, std::string_view> itemOptions[] = {{"--group", kKeychainAttrAccessGroup},
                                                                         {"--service", kKeychainAttrService},
                                                                         {"--account", kKeychainAttrAccount},
                                                                         {"--label", kKeychainAttrLabel},
                                                                         {"--description", kKeychainAttrDescription}};

// The attributes that the options name. Nothing else may be left of the command line.
Result<Dictionary> namedItem(Arguments arguments) {
    Dictionary item;
    for (const auto& [option, key] : itemOptions)
        if (const auto text = takeOption(arguments, option)) item[key] = *text;
    if (takeFlag(arguments, "--when-unlocked")) item[kKeychainAttrAccessible] = kKeychainAttrAccessibleWhenUnlocked;
    if (const auto view = takeOption(arguments, "--sync")) {
        if (view->starts_with('-')) return cli::misuse();
        item.merge({{kKeychainAttrSynchronizable, true}, {kKeychainAttrSyncViewHint, *view}});
    } else if (takeFlag(arguments, "--sync")) {
        item[kKeychainAttrSynchronizable] = true;
    }
    TRY(cli::operands(arguments, 0));
    return item;
}

Result<Dictionary> namedItemOfAtLeastOneOption(const Arguments& arguments) {
    if (arguments.empty()) return cli::misuse("name the item");
    return namedItem(arguments);
}

// Without --sync both kinds match.
Result<Dictionary> queryOf(const Result<Dictionary>& item) {
    Dictionary query{{kKeychainAttrSynchronizable, kKeychainAttrSynchronizableAny}};
    query.merge(TRY(item));
    return query;
}

Result<void> checkedStatus(KeychainStatus status) {
    if (status == kKeychainSuccess) return {};
    return statusError(status, std::string(KeychainStatusText(status)) + " (" + std::to_string(status) + ")");
}

// An item as the options that name it.
std::string itemLine(const Dictionary& item) {
    std::vector<std::string> words{item.get(kKeychainClass, "")};
    for (const auto& [option, key] : itemOptions)
        if (item.contains(key)) words.push_back(std::string(option) + " " + json::write(item.at(key)));
    if (item.get(kKeychainAttrSynchronizable, false))
        words.push_back("--sync " + json::write(item.at(kKeychainAttrSyncViewHint)));
    words.push_back("(" + item.get(kKeychainAttrAccessible, "") + ", changed " +
                    cli::localTime(item.get(kKeychainAttrModificationDate, Date())) + ")");
    return join(words, " ");
}

Result<Array> allMatches(Dictionary query, std::string_view wanted) {
    query.merge({{wanted, true}, {kKeychainMatchLimit, kKeychainMatchLimitAll}});
    Value found;
    TRY(checkedStatus(KeychainItemCopyMatching(query, &found)));
    return *found.as<Array>();
}

}  // namespace

Result<void> keychainListCommand(const Path&, Arguments arguments) {
    const Result<Array> items = allMatches(TRY(queryOf(namedItem(arguments))), kKeychainReturnAttributes);
    if (!items && items.error().code != kKeychainItemNotFound) return items.error();
    std::vector<std::string> lines;
    for (const Value& item : items.valueOr({})) lines.push_back(itemLine(*item.as<Dictionary>()));
    cli::printList(lines, arguments.empty() ? "The keychain is empty." : "No item matches.");
    return {};
}

Result<void> keychainAddCommand(const Path&, Arguments arguments) {
    const bool isHex = takeFlag(arguments, "--hex");
    Dictionary item = TRY(namedItemOfAtLeastOneOption(arguments));
    const SecureBytes line = TRY(readSecretLine("Data: "));
    const std::optional<Bytes> data = isHex ? fromHex(asText(line)) : Bytes(line.begin(), line.end());
    if (!data) return cli::misuse("the data is not hexadecimal");
    item.merge({{kKeychainClass, kKeychainClassGenericPassword}, {kKeychainValueData, *data}});
    return checkedStatus(KeychainItemAdd(item));
}

Result<void> keychainReadCommand(const Path&, Arguments arguments) {
    const bool isHex = takeFlag(arguments, "--hex");
    const Array found = TRY(allMatches(TRY(queryOf(namedItemOfAtLeastOneOption(arguments))), kKeychainReturnData));
    if (found.size() > 1) return posixError(posix::invalidArgument, std::to_string(found.size()) + " items match");
    const Bytes& data = *found.front().as<Bytes>();
    const std::string_view text = asText(data);
    if (!isHex && (!isUtf8(text) || withoutControlCharacters(text) != text))
        return posixError(posix::illegalSequence, "the data is no line of text; --hex prints it");
    cli::printLine(isHex ? toHex(data) : std::string(text));
    return {};
}

Result<void> keychainDeleteCommand(const Path&, Arguments arguments) {
    const bool usesTombstones = !takeFlag(arguments, "--no-tombstone");
    Dictionary query = TRY(queryOf(namedItemOfAtLeastOneOption(arguments)));
    query[kKeychainUseTombstones] = usesTombstones;
    return checkedStatus(KeychainItemDelete(query));
}
