/*
 * Puts a Screen into words in three forms: indented lines to read, dictionaries for programs, and
 * a search for a text. All three walk the result of seenPages, which sets the layers and pages in
 * reading order and marks the covered ones. For each page textsOf collects what wordsOf says of
 * its visible elements, while buttons are named separately. Nothing is kept between calls.
 */
#include "platform/plinthos/ScreenText.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/plinthos/Gestures.h"
#include "platform/values/Text.h"

namespace screen {
namespace {

struct LayerWords {
    const char *key, *heading;
};
// Indexed by the value of LayerKind, so the rows must stand in the order of that enum, and a new
// kind needs its row here.
constexpr LayerWords layerWords[] = {
    {"app", "App"},
    {"card", "Card"},
    {"notification", "Notification"},
    {"expanded", "Open notification"},
    {"system-ui", "System window"},
    {"alert", "Alert"},
    {"passcode", "Passcode prompt"},
};

// Refers into the Screen without owning anything, so it must not outlive the screen that was given
// to seenPages.
struct SeenPage {
    const Layer& layer;
    const Element& page;
    bool covered;

    const LayerWords& words() const { return layerWords[static_cast<std::size_t>(layer.info.kind)]; }
    std::string identifier() const { return page.properties.get(keys::identifier, ""); }
};

// Layers, and the pages inside each, come last first; only a run of expanded layers is turned
// back. Layers app, expanded A, expanded B, alert are read as alert, A, B, app.
std::vector<SeenPage> seenPages(const Screen& screen) {
    const std::vector<const Layer*> reachable = screen.reachable();
    std::vector<const Layer*> layers;
    for (const Layer& layer : screen.layers) layers.insert(layers.begin(), &layer);
    // The layers of an opened notification are one sheet, which is read from its head on.
    const auto isExpanded = [](const Layer* layer) { return layer->info.kind == LayerKind::expanded; };
    const auto sheet = std::ranges::find_if(layers, isExpanded);
    // Without an expanded layer `sheet` is the end, and an empty range is reversed.
    std::reverse(sheet, std::find_if_not(sheet, layers.end(), isExpanded));

    std::vector<SeenPage> pages;
    // A page is covered unless it is the top of its scene and its layer is reachable. The test
    // compares addresses, so pages must be referred to here, not copied.
    for (const Layer* layer : layers)
        for (auto page = layer->scene.pages.rbegin(); page != layer->scene.pages.rend(); ++page)
            pages.push_back({*layer, *page, &*page != layer->scene.top() || !std::ranges::count(reachable, layer)});
    return pages;
}

// The value is a fraction: 0.5 gives "50%". Without a number the answer is empty, and the callers'
// join drops it.
std::string percentOf(const Element& element) {
    const auto value = element.properties.at(keys::value).to<double>();
    return value ? formatText("%.0f%%", *value * 100) : "";
}

std::string joinedWithoutEmpty(std::vector<std::string> pieces, std::string_view separator) {
    std::erase(pieces, "");
    return join(pieces, separator);
}

// One or more lines; empty for what has no words.
std::string wordsOf(const Element& element) {
    const Dictionary& properties = element.properties;
    const std::string text = element.text(), label = properties.get(keys::label, "");
    if (element.takesText()) {
        const std::size_t length = properties.get(keys::length, std::size_t{0}), typed = toCodePoints(text).size();
        // Shows the places still to fill: a length of 6 with "12" typed gives "<12____>". The
        // inner min keeps the unsigned difference from wrapping when more is typed than the
        // length; the outer one stops at 64 blanks. A missing length counts as 0 and gives none.
        const std::string blanks(std::min<std::size_t>(length - std::min(length, typed), 64), '_');
        const std::string hint = properties.get(keys::placeholder, label);
        return joinedWithoutEmpty({hint, "<" + text + blanks + ">", element.is(keys::focused) ? "(has the focus)" : ""},
                                  " ");
    }
    if (element.kind == kinds::picker) {
        std::vector<std::string> rows = textsIn(properties.at(keys::rows));
        // When nothing is selected, the default SIZE_MAX equals no index, so each row gets the
        // empty mark.
        for (std::size_t row = 0; row < rows.size(); ++row)
            rows[row].insert(0, row == properties.get(keys::selected, SIZE_MAX) ? "(x) " : "( ) ");
        return join(rows, "\n");
    }
    if (element.kind == kinds::gauge)
        return joinedWithoutEmpty(
            {label, text.empty() ? percentOf(element) : text, element.is(keys::charging) ? "charging" : ""}, ", ");
    if (element.kind == kinds::bar) return joinedWithoutEmpty({text, percentOf(element)}, " ");
    // Other things to tap have no words here, because the button functions below name them. An
    // item goes on, and so can appear both as a text and as a button.
    if (element.takesTaps() && element.kind != kinds::item) return "";
    return joinedWithoutEmpty({text, properties.get(keys::detail, "")}, "\n");
}

std::vector<std::string> textsOf(const Element& page) {
    std::vector<std::string> texts;
    for (const Element* element : page.visible())
        for (std::string& line : split(wordsOf(*element), '\n'))
            if (!line.empty()) texts.push_back(std::move(line));
    return texts;
}

// An element that takes no taps can still add its accessory. The caller decides what counts:
// pagesOf passes the usable elements, shows the visible ones, so only the latter finds a disabled
// button.
std::vector<std::string> buttonsAmong(const std::vector<const Element*>& elements) {
    std::vector<std::string> names;
    for (const Element* element : elements)
        if (element->takesTaps())
            names.push_back(nameOfButton(*element));
        else if (const std::string accessory = accessoryOf(*element); !accessory.empty())
            names.push_back(accessory);
    return names;
}

// Walks the visible elements, so that a button out of use is still listed, as in "[Cancel] [Pay,
// disabled]".
std::string buttonLineOf(const Element& page) {
    const std::vector<const Element*> usable = page.usable();
    std::vector<std::string> buttons;
    for (const Element* element : page.visible())
        if (element->takesTaps())
            buttons.push_back("[" + nameOfButton(*element) +
                              (std::ranges::count(usable, element) ? "]" : ", disabled]"));
        else if (const std::string accessory = accessoryOf(*element); !accessory.empty())
            buttons.push_back("[" + accessory + "]");
    return join(buttons, " ");
}

}  // namespace

std::vector<std::string> linesOf(const Screen& screen) {
    std::vector<std::string> lines;
    for (const SeenPage& seen : seenPages(screen)) {
        const LayerInfo& info = seen.layer.info;
        std::vector<std::string> body = textsOf(seen.page);
        body.push_back(buttonLineOf(seen.page));
        // The reasons belong to the whole layer, so they are told once, under its top page.
        if (&seen.page == seen.layer.scene.top() && !info.awakeReasons.empty())
            body.push_back("Keeps the screen awake: " + join(info.awakeReasons, ", "));
        // Has to come before the test for emptiness, since a page without buttons has just added
        // an empty line.
        std::erase(body, "");
        if (body.empty() && info.kind == LayerKind::expanded) continue;

        lines.push_back(formatText("%s, page %s%s", joinedWithoutEmpty({seen.words().heading, info.name}, " "),
                                   seen.identifier(), seen.covered ? " (covered)" : ""));
        for (const std::string& line : body) lines.push_back("  " + line);
    }
    // Done last, so that it reaches the names and identifiers in the headings as well as the
    // bodies.
    for (std::string& line : lines) line = withoutControlCharacters(line);
    return lines;
}

Array pagesOf(const Screen& screen) {
    Array pages;
    for (const SeenPage& seen : seenPages(screen)) {
        Array elements;
        for (const Element* element : seen.page.visible()) {
            Dictionary fields = element->properties;
            fields.merge({{"kind", element->kind}, {"outlets", toArray(element->outlets)}});
            elements.push_back(std::move(fields));
        }
        const LayerInfo& info = seen.layer.info;
        pages.push_back(Dictionary{{"layer", seen.words().key},
                                   {"name", info.name},
                                   {"owner", info.owner},
                                   {"page", seen.identifier()},
                                   {"covered", seen.covered},
                                   {"statusBarHidden", info.statusBarHidden},
                                   {"awakeReasons", toArray(info.awakeReasons)},
                                   {"texts", toArray(textsOf(seen.page))},
                                   {"buttons", toArray(buttonsAmong(seen.page.usable()))},
                                   {"elements", std::move(elements)}});
    }
    return pages;
}

// An identifier must match as a whole, a text or button name only in part. Covered pages count
// too. Lines are searched one by one, so a text that runs across a line break is not found.
bool shows(const Screen& screen, std::string_view text) {
    const auto holdsText = [&](const std::string& shown) { return shown.find(text) != shown.npos; };
    return std::ranges::any_of(seenPages(screen), [&](const SeenPage& seen) {
        return seen.identifier() == text || std::ranges::any_of(textsOf(seen.page), holdsText) ||
               std::ranges::any_of(buttonsAmong(seen.page.visible()), holdsText);
    });
}

}  // namespace screen
