/*
 * Sorts the words of a command line into batches of one kind, each sized to fit one offer, and
 * measures and describes them. batchesOf takes each word as an existing file or else as a link,
 * gathers the items by kind, then lets addBatchesOf cut each kind where the count or the estimated
 * offer size would pass its limit. No state is kept between calls, and survey reads the disk anew,
 * so two surveys of one batch can differ.
 */
#include "tools/beam/Batch.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <set>

#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "platform/values/DoubtfulSize.h"
#include "platform/values/Text.h"
#include "tools/beam/Texts.h"
#include "vuvidir/SFSharablePassword.h"

namespace fs = std::filesystem;

namespace {

// An offer names each of its items, and receivers take none above 1 MiB.
constexpr std::size_t itemsMax = 4000, offerSizeMax = 900 << 10;
constexpr std::size_t fileHeadSize = 200;  // what it says of a file besides its name and its place

Result<std::uint64_t> sizeOf(const Path& file) {
    std::error_code problem;
    const std::uintmax_t size = fs::file_size(file, problem);
    if (problem) return errnoError(problem.value(), file.native());
    if (size > 0) return size;
    // A reported size of zero may be untrue, as for files under /proc, which still have content.
    // Such a file is read to its end and its bytes are counted.
    const Result<Bytes> content = readToEnd(TRY(openFile(file, O_RDONLY | O_NONBLOCK | O_NOCTTY)));
    return content ? Result<std::uint64_t>(content->size())
                   : posixError(posix::inputOutput, file.native() + ": " + content.error().text);
}

Result<void> addContents(const Path& item, Batch::Contents& contents) {
    std::error_code problem;
    const fs::file_status status = fs::symlink_status(item, problem);
    // A symbolic link counts as one entry without bytes. It skips the checks, because access()
    // would follow it and judge its target instead.
    if (!is_symlink(status)) {
        if (access(item.c_str(), R_OK) != 0) return errnoError(errno, item.native());
        if (!is_regular_file(status) && !is_directory(status))
            return posixError(posix::notSupported, item.native() + ": Neither a file nor a folder");
    }
    if (is_regular_file(status)) contents.bytes += TRY(sizeOf(item));
    ++contents.entries;
    if (is_directory(status))
        for (fs::directory_iterator child(item, problem), end; child != end; child.increment(problem))
            (void)addContents(*child, contents);
    return {};
}

// One letter outside ASCII makes all of a text two bytes wide.
std::size_t sizeInOffer(const std::string& text) {
    const bool isAscii = std::ranges::none_of(text, [](char byte) { return byte & 0x80; });
    // "a.txt" takes 5 bytes, but "é.txt" takes 10: five UTF-16 units of two bytes each.
    return isAscii ? text.size() : 2 * toUtf16(text).size();
}

// The innermost folder in which all of the files lie, with a slash at its end. An offer tells their places below it.
std::string folderAbove(const std::vector<Path>& files) {
    Path folder = files.empty() ? Path() : files.front().parent_path();
    // Without the slash in the comparison, /a/bc would seem to lie in /a/b. For /a/b/x and /a/c/y
    // the folder climbs from /a/b to /a. With absolute paths the climb ends at the root at the
    // latest.
    for (const Path& file : files)
        while (!file.native().starts_with((folder / "").native())) folder = folder.parent_path();
    return folder / "";
}

// Adds as many batches as the items need offers.
void addBatchesOf(const Batch& items, std::vector<Batch>& batches) {
    // Taken once for the whole kind, although a batch cut from it may have a deeper folder of its
    // own and so shorter places. For /a/b/x.txt and /a/c/y.txt it is 3, and each file counts 200 +
    // 5 + 7 = 212.
    const std::size_t folderSize = folderAbove(items.files).size();
    std::size_t size = 0;
    Batch batch;
    // Must run before its item is added: it closes a batch that the item would overfill, and the
    // item's size then begins the sum of the next. The 4001st small item thus starts a second
    // batch.
    const auto makeRoomFor = [&](std::size_t itemSize) {
        size += itemSize;
        if (batch.files.size() + batch.links.size() < itemsMax && size <= offerSizeMax) return;
        batches.push_back(std::exchange(batch, {}));
        size = itemSize;
    };
    for (const Path& file : items.files) {
        makeRoomFor(fileHeadSize + sizeInOffer(file.filename()) + sizeInOffer(file.native().substr(folderSize)));
        batch.files.push_back(file);
    }
    for (const std::string& link : items.links) {
        makeRoomFor(sizeInOffer(link));
        batch.links.push_back(link);
    }
    batches.push_back(std::move(batch));
}

// Photos and videos go together whatever their formats are.
std::string kindOf(const Path& file) {
    // Files whose type cannot be told share one kind. The words in front keep file types apart
    // from link schemes, which contain no spaces.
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

bool Batch::hasPassword() const { return std::ranges::any_of(links, isPasswordLink); }

Array Batch::urls() const {
    Array all = toArray(links);
    for (const Path& file : files) all.push_back(fileURLForPath(file));
    return all;
}

std::string Batch::text() const {
    if (files.empty() && links.size() == 1) return linkText(links.front());
    if (files.empty()) return countText(links.size(), hasPassword() ? "password" : "link");
    return files.size() == 1 ? files.front().filename().native() : countText(files.size(), "item");
}

Result<Batch::Contents> Batch::survey() const {
    Contents contents;
    for (const Path& file : files) TRY(addContents(file, contents));
    return contents;
}

Result<std::vector<Batch>> batchesOf(const std::vector<std::string>& words) {
    std::map<std::string, std::size_t> indexOfKind;
    std::vector<Batch> kinds;
    const auto itemsOf = [&](const std::string& kind) -> Batch& {
        // kinds.size() is the index that a new batch is about to get. The map finds a kind by
        // name, while the vector keeps the order of arrival. The returned reference holds until
        // the next kind is added.
        const auto [known, isNew] = indexOfKind.try_emplace(kind, kinds.size());
        return isNew ? kinds.emplace_back() : kinds[known->second];
    };
    std::set<std::string> named;
    for (const std::string& word : words) {
        std::error_code problem;
        // An existing file wins over a link, even if its name looks like a URL. Resolving symbolic
        // links and dots lets the set recognize a file that was named by two different paths.
        const Path file = fs::canonical(pathOfFileURL(word).value_or(word), problem);
        if (!problem) {
            if (!isUtf8(file.filename().native()))
                return posixError(posix::illegalSequence, word + ": Its name is not UTF-8");
            if (named.insert(file).second) itemsOf(kindOf(file)).files.push_back(file);
        } else if (!schemeOfURL(word).empty() && !isFileURL(word)) {
            itemsOf(isWebURL(word) ? "web links" : schemeOfURL(word)).links.push_back(word);
        } else {
            Error error = errnoError(problem.value(), word);
            if (problem == std::errc::no_such_file_or_directory) error.text += ". A link begins with https://";
            return error;
        }
    }
    std::vector<Batch> batches;
    for (const Batch& kind : kinds) addBatchesOf(kind, batches);
    return batches;
}
