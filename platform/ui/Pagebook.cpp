/*
 * Loads pages from a folder of JSON files and checks all pagebooks of a bundle. Both ways go
 * through readPageFile and differ in their callbacks: load puts in localized texts, while
 * checkPagebooks notes which texts and drawings are not to be found.
 */
#include "platform/ui/Pagebook.h"

#include <algorithm>

#include "platform/ui/Drawings.h"
#include "platform/ui/PageFile.h"

namespace ui {
namespace {

std::vector<std::string> pagesIn(const Path& folder) {
    std::vector<std::string> identifiers;
    // A folder that cannot be opened gives an empty list instead of an exception.
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(folder, ignored))
        if (entry.path().extension() == ".json" && entry.path().stem() != "strings")
            identifiers.push_back(entry.path().stem());
    // A directory lists its entries in no fixed order; sorting keeps the answer the same from run
    // to run.
    std::ranges::sort(identifiers);
    return identifiers;
}

}  // namespace

Page Pagebook::load(std::string_view identifier) const {
    const auto fileOf = [&](std::string_view page) { return bundle_->folder / name / (std::string(page) + ".json"); };
    std::string_view stored = identifier;
    std::error_code ignored;
    if (constexpr std::string_view small = "Small"; stored.ends_with(small) && !exists(fileOf(stored), ignored))
        stored.remove_suffix(small.size());

    // The page keeps the identifier that was asked for, so "ScanSmall" stays so even when it is
    // read from the file of "Scan".
    Page page(std::string(identifier), name);
    const Result<void> read =
        readPageFile(fileOf(stored), page, {.text = [&](auto key) { return bundle_->localized(key); }});
    // What was read before a fault is dropped with the first page.
    return read ? std::move(page) : Page::broken(std::string(identifier), read.error());
}

std::vector<std::string> Pagebook::pages() const { return pagesIn(bundle_->folder / name); }

// Goes on after each fault, so one run reports as much as it can.
std::vector<std::string> checkPagebooks(const Bundle& bundle) {
    std::vector<std::string> faults;
    const Drawings drawings;
    Dictionary allTexts;
    for (const std::string& pagebook : bundle.pagebooks()) {
        const Path strings = bundle.folder / pagebook / "strings.json";
        const Result<Dictionary> texts = readTable(strings);
        if (!texts) faults.push_back(texts.error().text);
        // A table that cannot be read counts as empty here, and the pages beside it are still
        // checked.
        for (const auto& [key, text] : texts.valueOr({})) {
            // Pagebooks may share a key as long as its text is the same.
            if (allTexts.contains(key) && allTexts.at(key) != text)
                faults.push_back(resourceError(strings, "another pagebook has another text for " + key).text);
            allTexts[key] = text;
        }

        for (const std::string& identifier : pagesIn(bundle.folder / pagebook)) {
            const Path file = bundle.folder / pagebook / (identifier + ".json");
            const auto note = [&](const std::string& reason) { faults.push_back(resourceError(file, reason).text); };
            const auto text = [&](const std::string& key) {
                if (!bundle.text(key)) note("there is no text for " + key);
                // The key serves as the text, since the page filled here is thrown away.
                return key;
            };
            const auto image = [&](const std::string& name) {
                if (!drawings.find(name)) note("there is no drawing for " + name);
            };
            Page page;
            // Reading stops at a page's first fault, so this adds one line at most; missing texts
            // and drawings were noted on the way.
            if (const Result<void> read = readPageFile(file, page, {text, image}); !read)
                faults.push_back(read.error().text);
        }
    }
    return faults;
}

}  // namespace ui
