/*
 * Implements the typed handles through which code reads and writes the elements of a page. Each
 * handle holds a shared node and perhaps the name of a part; get() and set() turn a property into
 * a key and reach into the node, so copies see each other's writes. The setters are const because
 * they change the node and not the handle. Most switches and texts are stored as null when off or
 * empty, like a property that was not set. Label heights are estimated here from rough character
 * widths, without asking a renderer.
 */
#include "platform/ui/View.h"

#include <algorithm>
#include <cmath>

#include "platform/plinthos/HomeFacts.h"
#include "platform/ui/Node.h"
#include "platform/ui/Page.h"
#include "platform/ui/Turn.h"
#include "platform/values/Text.h"

namespace ui {
namespace {

namespace keys = screen::keys;

// A part's properties are stored as "part.property", but for the one that is the element's own.
struct SharedProperty {
    std::string_view part, property, storedAs;
};
// So a label on the part "detail" keeps its text under keys::detail, but its colour under
// "detail.color".
constexpr SharedProperty sharedProperties[] = {
    {"detail", keys::text, keys::detail},
    {"icon", keys::name, keys::name},
    {"percent", keys::text, keys::text},
};

// Off is stored as null and not as false, so it reads the same as a switch that was not set.
Value flag(bool on) { return on ? Value(true) : Value(); }
Value unlessEmpty(std::string text) { return text.empty() ? Value() : Value(std::move(text)); }

Dictionary encodeFont(const Font& font) {
    return {{"points", font.points}, {"bold", font.bold}, {"italic", font.italic}};
}

// In the font's points; of the theme's bold face, and rather too much.
double widthOf(char32_t character) {
    struct Size {
        std::u32string_view characters;
        double width;
    };
    // Searched before the ranges below, so "I" counts 0.3 and "W" 1, although other capitals count
    // 0.76.
    constexpr Size sizes[] = {{U" .,:;'’|!iljI", 0.3}, {U"frt()[]-/\"", 0.42}, {U"mwMW@%—…", 1}};
    for (const Size& size : sizes)
        if (size.characters.find(character) != size.characters.npos) return size.width;
    if (character < 128) return character >= 'A' && character <= 'Z' ? 0.76 : 0.63;
    return character < 0x1100 ? 0.8 : 1.3;
}

double widthOf(std::string_view text) {
    double width = 0;
    for (const char32_t character : toCodePoints(text)) width += widthOf(character);
    return width;
}

// Lines break between words, and within one that is too long for any.
int countLines(std::string_view paragraph, double width) {
    int lines = 1;
    double used = 0;
    for (const std::string& word : split(paragraph, ' ')) {
        // With a width of 10 and words of 6 and 5, the first leaves 6.3 used with its space; 11.3
        // would be too much, so the second starts line two.
        const double needed = widthOf(word);
        if (used > 0 && used + needed > width) {
            ++lines;
            used = 0;
        }
        // A word of 25 in a width of 10 adds two lines and leaves 5 used on the last one.
        for (used += needed; used > width; used -= width) ++lines;
        used += widthOf(U' ');
    }
    return lines;
}

}  // namespace

View::View(const Page& page, std::string_view outlet) : View(page.outlet(outlet)) {}

View View::make(std::string kind) { return View(std::make_shared<Node>(std::move(kind))); }

// A handle without a part uses the property's own name. For a part the table above is asked first,
// and what it does not list gets the part as a prefix.
std::string View::key(std::string_view property) const {
    if (part_.empty()) return std::string(property);
    for (const SharedProperty& shared : sharedProperties)
        if (shared.part == part_ && shared.property == property) return std::string(shared.storedAs);
    return part_ + "." + std::string(property);
}

const Value& View::get(std::string_view property) const {
    // Static because get() returns a reference, which has to outlive the call when there is no
    // node.
    static const Value nothing;
    return node_ ? node_->properties.at(key(property)) : nothing;
}

void View::set(std::string_view property, Value value) const {
    if (node_) node_->set(key(property), std::move(value));
}

// A property that holds no text, or a text that names no colour, gives nothing.
std::optional<Color> View::color(std::string_view property) const {
    return colorNamed(get(property).to<std::string>().value_or(""));
}

void View::setColor(std::string_view property, std::optional<Color> color) const {
    set(property, color ? Value(nameOf(*color)) : Value());
}

bool View::hidden() const { return get(keys::hidden) == true; }
void View::setHidden(bool hidden) const { set(keys::hidden, flag(hidden)); }
double View::alpha() const { return get("alpha").to<double>().value_or(1); }
void View::setAlpha(double alpha) const { set("alpha", alpha); }
// Stored the other way round, as disabled, so an element on which nothing was set is enabled.
bool View::enabled() const { return get(keys::disabled) != true; }
void View::setEnabled(bool enabled) const { set(keys::disabled, flag(!enabled)); }
void View::setTintColor(std::optional<Color> color) const { setColor("tint", color); }
void View::setBackgroundColor(std::optional<Color> color) const { setColor("background", color); }
void View::setAccessibilityLabel(std::string words) const { set(keys::label, unlessEmpty(std::move(words))); }
// A count and not a switch, so that a second shake is again a change: null becomes 1, then 2.
void View::shake() const { set(keys::shakes, get(keys::shakes).to<int>().value_or(0) + 1); }

// Without a frame, or with a side missing from it, the numbers read as 0.
Rect View::frame() const {
    const Dictionary frame = get("frame").to<Dictionary>().value_or(Dictionary());
    return {frame.get("x", 0.0), frame.get("y", 0.0), frame.get("width", 0.0), frame.get("height", 0.0)};
}

void View::setFrame(const Rect& frame) const {
    set("frame", Dictionary{{"x", frame.x}, {"y", frame.y}, {"width", frame.width}, {"height", frame.height}});
}

// Does nothing unless both handles have an element.
void View::addSubview(const View& child) const {
    if (node_ && child) node_->append(child.node_);
}

void View::removeSubview(const View& child) const {
    if (node_ && child) node_->remove(*child.node_);
}

// The action belongs to the whole element, even when the handle is for a part: it goes to the node
// directly and not through key().
void View::setAction(std::string action) const {
    if (!node_) return;
    node_->action = std::move(action);
    // The action is a field of the node and no property, so the change has to be announced by
    // hand.
    node_->turn->somethingChanged();
    // Asks about the kind alone. Kinds that take taps or text by themselves need no mark; others
    // are pressable just while they have an action.
    const screen::Element bare{.kind = node_->kind};
    if (!bare.takesTaps() && !bare.takesText()) node_->set(keys::pressable, flag(!node_->action.empty()));
}

std::string Label::text() const { return get(keys::text).to<std::string>().value_or(""); }

// Drops the ranges as well, because they count characters of the text that is being replaced.
void Label::setText(std::string text) const {
    set(keys::text, std::move(text));
    set("ranges", {});
}

void Label::setAttributedText(const AttributedText& text) const {
    Array ranges;
    for (const AttributedText::Range& range : text.ranges) {
        // One flat dictionary for each range, with the font's keys beside the start and length.
        // Four red characters at the start become start 0, length 4 and color "red"; without a
        // font or colour those keys are left out.
        Dictionary encoded = range.font ? encodeFont(*range.font) : Dictionary();
        encoded.merge({{"start", range.start}, {"length", range.length}});
        if (range.color) encoded["color"] = nameOf(*range.color);
        ranges.push_back(std::move(encoded));
    }
    set(keys::text, text.text);
    set("ranges", std::move(ranges));
}

void Label::setTextColor(Color color) const { setColor("color", color); }

std::optional<Font> Label::font() const {
    const auto* font = get("font").as<Dictionary>();
    if (!font) return {};
    return Font{font->get("points", 0.0), font->get("bold", false), font->get("italic", false)};
}

void Label::setFont(const Font& font) const { set("font", encodeFont(font)); }

// At a text size of 100, "Hello" in 17 points is 2.62 wide in units of the font. In a width of
// 170, which is 10 such units, it takes one line: 17 times 1.3 is 22.1, rounded up to 23.
double Label::fittedHeight(double width) const {
    if (text().empty()) return 0;
    constexpr double lineHeight = 1.3;  // in points of the font
    // A percentage held between 100 and 200: 150 gives 1.5, while 80 counts as 100, so the
    // estimate does not shrink below the plain size.
    const double growth = static_cast<double>(std::clamp<std::int64_t>(Facts().get(facts::textSize), 100, 200)) / 100;
    const double points =
        font().value_or(Font{.points = node()->kind == screen::kinds::title ? 26. : 17.}).points * growth;
    // Widths are counted in units of the font, so the room is divided by its points. The lower
    // limit of 2 keeps countLines() from looping without end when the width is zero or negative.
    int lines = 0;
    for (const std::string& paragraph : split(text(), '\n'))
        lines += countLines(paragraph, std::max(2.0, width / points));
    return std::ceil(lines * points * lineHeight);
}

Image ImageView::image() const {
    // Follows the order of Image's fields: name, data, tint, flips, onTile. Reordering them there
    // would break this.
    return {get(keys::name).to<std::string>().value_or(""), get("data").to<Bytes>().value_or(Bytes()), color("flat"),
            get("flips") == true, get("tile") == true};
}

// Writes all five properties, the empty ones as null, so that nothing of an earlier image is left
// behind.
void ImageView::setImage(const Image& image) const {
    set(keys::name, unlessEmpty(image.name));
    set("data", image.data.empty() ? Value() : Value(image.data));
    // The image's own tint is kept as "flat", apart from the "tint" that setTintColor() writes.
    setColor("flat", image.tint);
    set("flips", flag(image.flips));
    set("tile", flag(image.onTile));
}

// Button is no Label, but its title is stored under the same key, so the same element is read as
// one.
std::string Button::title() const { return as<Label>().text(); }
void Button::setTitle(std::string title) const { set(keys::text, std::move(title)); }

// Held between 0 and 1: 1.5 gives 1 and -0.2 gives 0. A fraction that is not a number fails the
// comparison and gives 0 too.
void Bar::setProgress(double fraction) const { set(keys::value, fraction > 0 ? std::min(fraction, 1.0) : 0.0); }

std::vector<std::string> Picker::rows() const { return textsIn(get(keys::rows)); }

void Picker::setRows(const std::vector<std::string>& rows) const {
    set(keys::rows, toArray(rows));
    // No choice counts as one past the end. If row 4 was chosen and two rows remain, the choice
    // becomes 0; with no rows it becomes null.
    if (selectedRow().value_or(rows.size()) >= rows.size()) set(keys::selected, rows.empty() ? Value() : Value(0));
}

std::optional<std::size_t> Picker::selectedRow() const { return get(keys::selected).to<std::size_t>(); }

void Picker::selectRow(std::int64_t row) const {
    // Compared as signed numbers, so -1 is turned away and does not wrap round to a huge index.
    if (row >= 0 && row < std::ssize(rows())) set(keys::selected, row);
}

void Picker::setUsesDynamicRowHeight(bool uses) const { set("dynamicRows", flag(uses)); }

void Picker::onSelect(Task selected) const {
    // The node has one such task, which TextField::onChange() sets too; a later call replaces the
    // earlier one.
    if (node()) node()->changed = std::move(selected);
}

void TextField::setPlaceholder(std::string text) const { set(keys::placeholder, unlessEmpty(std::move(text))); }
void TextField::setSecure(bool secure) const { set(keys::secure, flag(secure)); }
void TextField::setKeyboard(Keyboard keyboard) const { set("digits", flag(keyboard == Keyboard::digits)); }
void TextField::setLength(std::size_t characters) const { set(keys::length, characters); }
void TextField::setAccessoryButton(std::string title) const { set("accessory", unlessEmpty(std::move(title))); }

void TextField::onChange(Task changed) const {
    if (node()) node()->changed = std::move(changed);
}

void TextField::setKeyInput(std::function<void(const std::string&)> insertText, Task deleteBackward) const {
    if (!node()) return;
    node()->insertText = std::move(insertText);
    node()->deleteBackward = std::move(deleteBackward);
}

// The name serves as a part of the page's root element, so the values are stored there as
// "name.constant" and "name.active".
Constraint::Constraint(const Page& page, std::string_view name) : View(page.view().node(), std::string(name)) {
    // The page has no constraint of that name, so the handle is emptied: it then tests false and
    // its writes do nothing.
    if (get("active").isNull()) View::operator=({});
}

double Constraint::constant() const { return get("constant").to<double>().value_or(0); }
void Constraint::setConstant(double constant) const { set("constant", constant); }
bool Constraint::active() const { return get("active") == true; }
// Stores false as false and not through flag(): with null, the next handle made for this name
// would come out empty.
void Constraint::setActive(bool active) const { set("active", active); }

}  // namespace ui
