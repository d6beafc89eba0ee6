#include "tools/beam/Batch.h"

#include <unistd.h>

#include <map>
#include <set>

#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "tools/beam/Texts.h"
#include "vuvidir/SFSharablePassword.h"

namespace fs = std::filesystem;

namespace {

// An offer names each of its items, and receivers take none above 1 MiB.
constexpr std::size_t itemsMax = 4000;

Result<void> addContents(const Path& item, Batch::Contents& contents) {
    std::error_code problem;
    const fs::file_status status = fs::symlink_status(item, problem);
    ++contents.entries;
    if (is_symlink(status)) return {};
    if (access(item.c_str(), R_OK) != 0) return errnoError(errno, item.native());
    if (is_regular_file(status)) {
        contents.bytes += fs::file_size(item, problem);
    } else if (is_directory(status)) {
        for (fs::directory_iterator child(item, problem), end; child != end; child.increment(problem))
            TRY(addContents(*child, contents));
    } else {
        return posixError(posix::notSupported, item.native() + ": Neither a file nor a folder");
    }
    return problem ? errnoError(problem.value(), item.native()) : Error();
}

// Photos and videos go together whatever their formats are.
std::string kindOf(const Path& file) {
    const std::string type = types::ofFile(file).valueOr({});
    return "files of " + (SFIsImage(type) || SFIsVideo(type) ? "media" : type);
}

}  // namespace

bool isPasswordLink(std::string_view link) {
    return equalIgnoringCase(schemeOfURL(link), SFSharablePasswordURLSchemeForFlicket);
}

std::string linkText(const std::string& link) {
    if (!isPasswordLink(link)) return link;
    const auto password = SFSharablePasswordForURL(link);
    return password ? "a password for " + password->displayName : "a password";
}

Array Batch::urls() const {
    Array all = toArray(links);
    for (const Path& file : files) all.push_back(fileURLForPath(file));
    return all;
}

std::string Batch::text() const {
    if (files.empty()) return links.size() == 1 ? linkText(links.front()) : countText(links.size(), "link");
    return files.size() == 1 ? files.front().filename().native() : countText(files.size(), "item");
}

Result<Batch::Contents> Batch::survey() const {
    Contents contents;
    for (const Path& file : files) TRY(addContents(file, contents));
    return contents;
}

Result<std::vector<Batch>> batchesOf(const std::vector<std::string>& words) {
    std::map<std::string, std::size_t> newestOfKind;
    std::vector<Batch> batches;
    const auto batchFor = [&](const std::string& kind) -> Batch& {
        if (const auto newest = newestOfKind.find(kind); newest != newestOfKind.end()) {
            Batch& batch = batches[newest->second];
            if (batch.files.size() + batch.links.size() < itemsMax) return batch;
        }
        newestOfKind[kind] = batches.size();
        return batches.emplace_back();
    };
    std::set<std::string> named;
    for (const std::string& word : words) {
        std::error_code problem;
        const Path file = fs::canonical(pathOfFileURL(word).value_or(word), problem);
        if (!problem) {
            if (!isUtf8(file.filename().native()))
                return posixError(posix::illegalSequence, word + ": Its name is not UTF-8");
            if (named.insert(file).second) batchFor(kindOf(file)).files.push_back(file);
        } else if (!schemeOfURL(word).empty() && !isFileURL(word)) {
            batchFor(isWebURL(word) ? "web links" : schemeOfURL(word)).links.push_back(word);
        } else {
            return errnoError(problem.value(), word);
        }
    }
    return batches;
}
