#include "platform/plugins/Resources.h"

#include <algorithm>

Path resourcesFolder() {
    std::error_code ignored;
    return weakly_canonical(std::filesystem::read_symlink("/proc/self/exe", ignored).replace_filename("resources"),
                            ignored);
}

std::vector<Path> plugInPathsWithExtension(std::string_view extension) {
    std::vector<Path> paths;
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(resourcesFolder() / "plugins", ignored))
        if (entry.path().extension() == "." + std::string(extension)) paths.push_back(entry.path());
    std::ranges::sort(paths);
    return paths;
}

std::string_view resourceStem(std::string_view name) {
    for (const std::string_view extension : {".png", ".svg"})
        if (name.ends_with(extension)) name.remove_suffix(extension.size());
    if (name.size() > 3 && name[name.size() - 3] == '@' && name.ends_with('x')) name.remove_suffix(3);
    return name;
}

std::optional<Path> findResource(const Path& folder, std::string_view name) {
    if (name.find('/') != name.npos) return {};
    std::error_code ignored;
    for (const Path& file : {folder / name, folder / (std::string(resourceStem(name)) + ".svg")})
        if (is_regular_file(file, ignored)) return file;
    return {};
}
