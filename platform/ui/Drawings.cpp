/*
 * Gathers the tables of shared names once, on construction, and then turns an image's name into a
 * file.
 */
#include "platform/ui/Drawings.h"

#include "platform/plugins/Resources.h"
#include "platform/ui/Bundle.h"
#include "platform/ui/UILog.h"

namespace ui {

Drawings::Drawings() : resources_(resourcesFolder()) {
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(resources_ / "drawings", ignored)) {
        if (!entry.path().native().ends_with(".names.json")) continue;
        if (const Result<Dictionary> names = readTable(entry.path()))
            sharedNames_.merge(*names);
        else
            ui_log.error("### %{public}@", names.error().text);
    }
}

std::optional<Path> Drawings::find(std::string_view name) const {
    if (name.starts_with('/')) {
        const Path file = Path(name).lexically_normal();
        // The path is normalised first, so ".." cannot lead out of the folder. The added slash
        // keeps "/res2" from passing for "/res".
        if (!file.native().starts_with(resources_.native() + "/")) return {};
        return findResource(file.parent_path(), file.filename().native());
    }
    const std::string stem(resourceStem(name));
    // A shared name wins; otherwise "app:unknown" becomes "App.svg", and any other stem names its
    // own file.
    return findResource(resources_ / "drawings",
                        sharedNames_.get(stem, stem.starts_with("app:") ? "App" : stem) + ".svg");
}

}  // namespace ui
