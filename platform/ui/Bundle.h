#pragma once

#include <map>

#include "platform/values/Files.h"

namespace ui {

// What a text's {device} and {other} stand for, by the suffix of its key.
struct DeviceWord {
    std::string_view suffix, word, deviceClass;
};
inline constexpr DeviceWord deviceWords[] = {
    {"_PELLIX", "phone", "phone"},    {"_TUNIX", "media player", "media-player"},
    {"_TABRIN", "tablet", "tablet"},  {"_ROOMEL", "speaker", "audio-accessory"},
    {"_TELVANE", "TV box", "tv-box"}, {"_CUFFIN", "watch", "watch"},
};

// The pages and texts of one program: a folder among the resources, with a folder for each pagebook. Their files
// strings.json together are the table "Localizable"; any other table T is the file T.json. Belongs to the main queue.
class Bundle {
public:
    static constexpr std::string_view localizable = "Localizable";

    explicit Bundle(Path folder) : folder(std::move(folder)) {}
    static std::shared_ptr<Bundle> named(std::string_view name);
    static void setMain(std::string_view name);  // once, when the program starts
    static std::shared_ptr<Bundle> main();

    // A text with {device} in it stands for its key with every class suffix, and {other} for a second suffix. Asked for
    // without a suffix, it speaks of this device.
    std::optional<std::string> text(std::string_view key, std::string_view table = localizable) const;
    // On a region-restricted device the text of the key plus "_FMR" goes first. Without any text: the key.
    std::string localized(std::string_view key, std::string_view table = localizable) const;

    std::vector<std::string> pagebooks() const;

    const Path folder;

private:
    const Dictionary& strings(std::string_view table) const;

    mutable std::map<std::string, Dictionary, std::less<>> tables_;
};

// A table of texts or names: a JSON object whose values are all texts. An error names the file.
Result<Dictionary> readTable(const Path& file);
// A JSON object. An error names the file.
Result<Dictionary> readResourceFile(const Path& file);
Error resourceError(const Path& file, std::string_view reason);

}  // namespace ui
