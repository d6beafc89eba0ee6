/*
 * Reads JSON tables from the resources and finds the text for a key, trying ever shorter keys.
 * localized() asks text() for the regional key and then for the plain one. text() takes device
 * suffixes off the key and puts their words into the text it finds, while strings() loads a table
 * on first use and keeps it. A table file that cannot be read is logged and skipped, so its texts
 * count as absent.
 */
#include "platform/ui/Bundle.h"

#include <algorithm>

#include "platform/plugins/Resources.h"
#include "platform/queues/Program.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/UILog.h"
#include "platform/values/Json.h"

namespace ui {
namespace {

constexpr std::string_view regionSuffix = "_FMR";
constexpr std::string_view placeholders[] = {"{device}", "{other}"};

std::string replacingAll(std::string text, std::string_view placeholder, std::string_view word) {
    // Each search starts again at the front, so `word` must not contain the placeholder, or the
    // loop would not end.
    for (std::size_t at; (at = text.find(placeholder)) != text.npos;) text.replace(at, placeholder.size(), word);
    return text;
}

std::string_view wordForThisDevice() {
    const auto found = std::ranges::find(deviceWords, Facts().get(facts::deviceClass), &DeviceWord::deviceClass);
    // A class that is not in the table speaks as the first row, a phone.
    return (found == std::end(deviceWords) ? deviceWords[0] : *found).word;
}

// Nothing when the text has no place for one of the words.
std::optional<std::string> filledIn(std::string text, const std::vector<std::string_view>& words) {
    for (std::size_t index = 0; index < words.size(); ++index) {
        // Only the last word must have a place. For "phone" and "watch" a text without {other} is
        // refused, but one without {device} is not.
        if (text.find(placeholders[index]) == text.npos && index + 1 == words.size()) return {};
        text = replacingAll(std::move(text), placeholders[index], words[index]);
    }
    // With words given, {device} is already filled. It is still there only when the key was found
    // without taking a suffix off.
    if (text.find(placeholders[0]) == text.npos) return text;
    return replacingAll(std::move(text), placeholders[0], wordForThisDevice());
}

}  // namespace

Error resourceError(const Path& file, std::string_view reason) {
    // The folder is named too, since every pagebook has a file called strings.json.
    const Path name = file.parent_path().filename() / file.filename();
    return posixError(posix::badMessage, name.native() + ": " + std::string(reason));
}

Result<Dictionary> readResourceFile(const Path& file) {
    const Result<Bytes> bytes = readFile(file, 1 << 20);
    if (!bytes) return resourceError(file, posixError(static_cast<posix::Code>(bytes.error().code)).text);
    Result<Dictionary> object = json::readDictionary(std::string(bytes->begin(), bytes->end()));
    if (!object) return resourceError(file, object.error().text);
    return object;
}

Result<Dictionary> readTable(const Path& file) {
    Dictionary table = TRY(readResourceFile(file));
    // Checked here once, so that lookups can count on finding texts.
    for (const auto& [key, value] : table)
        if (!value.as<std::string>()) return resourceError(file, "\"" + key + "\" is no text");
    return table;
}

std::shared_ptr<Bundle> Bundle::named(std::string_view name) {
    return std::make_shared<Bundle>(resourcesFolder() / "bundles" / name);
}

void Bundle::setMain(std::string_view name) { Program::current().publish<Bundle>(named(name)); }

std::shared_ptr<Bundle> Bundle::main() {
    auto bundle = Program::current().find<Bundle>();
    // setMain() has to come first.
    CHECK(bundle);
    return bundle;
}

std::vector<std::string> Bundle::pagebooks() const {
    std::vector<std::string> names;
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(folder, ignored))
        if (entry.is_directory(ignored)) names.push_back(entry.path().filename());
    // A folder is listed in no fixed order. Sorting makes strings() merge the files in the same
    // order everywhere.
    std::ranges::sort(names);
    return names;
}

const Dictionary& Bundle::strings(std::string_view table) const {
    // The empty table is entered before any file is read, so a table without files is looked for
    // only once. References into the map stay valid when further tables are added.
    const auto [known, isNew] = tables_.try_emplace(std::string(table));
    if (!isNew) return known->second;
    std::vector<Path> files{folder / (std::string(table) + ".json")};
    if (table == localizable)
        for (const std::string& pagebook : pagebooks()) files.push_back(folder / pagebook / "strings.json");
    for (const Path& file : files) {
        std::error_code ignored;
        if (!exists(file, ignored)) continue;
        if (const Result<Dictionary> texts = readTable(file))
            known->second.merge(*texts);
        else
            ui_log.error("### %{public}@", texts.error().text);
    }
    return known->second;
}

std::optional<std::string> Bundle::text(std::string_view key, std::string_view table) const {
    // The region's suffix is set aside and put back for each lookup. "PAIR_CUFFIN_FMR" is tried as
    // it is, then as "PAIR_FMR" with the word "watch".
    const std::string region(key.ends_with(regionSuffix) ? regionSuffix : "");
    key.remove_suffix(region.size());
    std::vector<std::string_view> words;
    for (;;) {
        if (const auto* text = strings(table).find<std::string>(std::string(key) + region))
            if (auto filled = filledIn(*text, words)) return filled;
        const auto last =
            std::ranges::find_if(deviceWords, [&](const DeviceWord& device) { return key.ends_with(device.suffix); });
        if (last == std::end(deviceWords) || words.size() == std::size(placeholders)) return {};
        key.remove_suffix(last->suffix.size());
        // Suffixes come off from the end, so each word goes to the front: "PAIR_PELLIX_CUFFIN"
        // gives "phone" for {device} and "watch" for {other}.
        words.insert(words.begin(), last->word);
    }
}

std::string Bundle::localized(std::string_view key, std::string_view table) const {
    std::string found;
    if (Facts().get(facts::fennamoorRegion)) found = text(std::string(key).append(regionSuffix), table).value_or("");
    // A regional text that is empty or just the suffix counts as none.
    if (found.empty() || found == regionSuffix) found = text(key, table).value_or("");
    return found.empty() ? std::string(key) : found;
}

}  // namespace ui
