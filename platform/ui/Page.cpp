/*
 * Finds elements in a page's tree and turns what the user does into changes of that tree and calls
 * of handlers. An action comes in through handle, which looks up its element by id and passes it
 * on: taps and submits to run, typing to edit, the rest to the element or to the page's own
 * callbacks. Focus is no field of Page but a property in the tree, from which firstResponder and
 * keyboardFrame derive their answers.
 */
#include "platform/ui/Page.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>

#include "platform/plinthos/Display.h"
#include "platform/ui/Locale.h"
#include "platform/ui/Node.h"
#include "platform/values/Text.h"

namespace ui {
namespace {

// Looks at a node before its children and at these in order, so the first match in reading order
// wins. Without a match the view is empty.
View findView(const std::shared_ptr<Node>& node, const std::function<bool(const Node&)>& matches) {
    if (matches(*node)) return View(node);
    for (const auto& child : node->children)
        if (View found = findView(child, matches)) return found;
    return {};
}

// What a keyboard of digits would have typed: no letters, and in a code nothing but digits, whatever their script.
std::string digitsIn(std::string_view text, const Node& field) {
    std::u32string typed;
    for (const char32_t letter : toCodePoints(text)) {
        // Gives -1 for what is no digit. An Arabic-Indic three becomes 3, while a plus sign stays
        // in a field but is dropped in a code.
        const int digit = u_charDigitValue(static_cast<UChar32>(letter));
        if (digit >= 0)
            typed += U'0' + static_cast<char32_t>(digit);
        else if (field.kind != screen::kinds::code && !u_isalpha(static_cast<UChar32>(letter)))
            typed += letter;
    }
    return toUtf8(typed);
}

}  // namespace

Page::Page(std::string identifier, std::string pagebook) : root_(View::make(screen::kinds::page)) {
    root_.set(screen::keys::identifier, std::move(identifier));
    if (!pagebook.empty()) root_.set(screen::keys::pagebook, std::move(pagebook));
}

Page Page::broken(std::string identifier, Error why) {
    // The page has its identifier and an error, but no elements.
    Page page(std::move(identifier));
    page.error_ = std::move(why);
    return page;
}

std::string Page::identifier() const { return root_.get(screen::keys::identifier).to<std::string>().value_or(""); }

View Page::outlet(std::string_view name) const {
    const std::string outlet(name);
    // A name may belong to an element itself or to one of its parts. For a part the search ends at
    // the element that has it, and the view returned is narrowed to that part.
    const View found = findView(root_.node(), [&](const Node& node) {
        return std::ranges::count(node.outlets, outlet) || node.parts.contains(outlet);
    });
    if (!found || !found.node()->parts.contains(outlet)) return found;
    return View(found.node(), found.node()->parts.at(outlet));
}

View Page::section(const char* kind) const {
    // Looks at direct children only, so an element of the same kind deeper in the page is not
    // taken for the section.
    for (const auto& child : root_.node()->children)
        if (child->kind == kind) return View(child);
    const View made = View::make(kind);
    root_.addSubview(made);
    return made;
}

void Page::setStyle(const char* style) const { root_.set(screen::keys::style, style); }

void Page::on(std::string action, Task handler) { actions_[std::move(action)] = std::move(handler); }

std::vector<std::string> Page::unhandledActions() const {
    std::vector<std::string> unhandled;
    root_.node()->forEach([&](const Node& node) {
        // An element without an action is no omission and is passed over.
        if (!node.action.empty() && !actions_.contains(node.action)) unhandled.push_back(node.action);
    });
    return unhandled;
}

void Page::onTapBeside(Task handler) { tappedBeside_ = std::move(handler); }

void Page::setPanRecognizer(PanRecognizer recognizer) { panRecognizer_ = std::move(recognizer); }

void Page::setFirstResponder(const TextField& field) {
    // The old focus has to go first: firstResponder answers the first focused field in reading
    // order and could otherwise go on naming the old one. The controller hears of it after both
    // writes, when keyboardFrame is up to date.
    firstResponder().set(screen::keys::focused, {});
    field.whole().set(screen::keys::focused, true);
    if (keyboardMayHaveChanged) keyboardMayHaveChanged();
}

TextField Page::firstResponder() const {
    return findView(root_.node(), [](const Node& node) { return node.properties.get(screen::keys::focused, false); })
        .as<TextField>();
}

Rect Page::keyboardFrame() const {
    const screen::Size size = screen::size();
    // On a screen 800 points high the digit pad gives a frame that starts at 584; otherwise the
    // frame is empty and lies at the lower edge.
    const double height = firstResponder().get("digits") == true ? digitPadHeight : 0;
    return {0, size.height - height, size.width, height};
}

void Page::handle(const screen::Action& action) {
    using Kind = screen::Action::Kind;
    // Infinities and NaN go no further, so the comparisons and the cast below meet ordinary
    // numbers.
    if (!std::isfinite(action.number)) return;
    // The element may have left the page since the user acted. Then the target is empty, and the
    // kinds that need one do nothing.
    const View target = findView(root_.node(), [&](const Node& node) { return node.id == action.element; });
    switch (action.kind) {
        case Kind::tap:
            if (target) run(target.node()->action);
            return;
        case Kind::choose:
            // The range is checked before the cast, since casting a double that does not fit an
            // integer is undefined.
            if (!target || action.number < 0 || action.number >= static_cast<double>(screen::sceneSizeMax)) return;
            target.as<Picker>().selectRow(static_cast<std::int64_t>(action.number));
            // The handler is copied before it is called, here and below, so it may replace itself
            // or change the page while it runs.
            if (const Task changed = target.node()->changed) changed();
            return;
        case Kind::focus:
            if (target) setFirstResponder(target.as<TextField>());
            return;
        case Kind::type:
        case Kind::backspace:
            if (target) edit(target.as<TextField>(), action);
            return;
        case Kind::submit:
            if (target) run(target.node()->action);
            return;
        case Kind::scan:
            if (const auto scanned = target ? target.node()->scanned : nullptr) scanned(action.text);
            return;
        case Kind::tapBeside:
            if (const Task tapped = tappedBeside_) tapped();
            return;
        case Kind::drag:
            if (const auto moved = panRecognizer_.moved) moved(action.number);
            return;
        case Kind::drop:
            if (const auto ended = panRecognizer_.ended) ended(action.number);
            return;
        case Kind::measured:
            // A height of zero or less leaves the last good one in place.
            if (action.number > 0) height_ = action.number;
            return;
    }
}

void Page::run(const std::string& action) {
    // An action without a handler does nothing. The temporary Task keeps the handler alive even if
    // it calls on() for its own action.
    if (const auto found = actions_.find(action); found != actions_.end()) Task(found->second)();
}

void Page::edit(const TextField& field, const screen::Action& action) {
    const Node& node = *field.node();
    const bool deletes = action.kind == screen::Action::Kind::backspace;
    const std::string typed = field.get("digits") == true ? digitsIn(action.text, node) : action.text;
    // Letters typed into a field of digits may leave nothing to insert.
    if (!deletes && typed.empty()) return;
    // An element with its own insertText takes over the input: neither its text nor its changed
    // handler is touched here.
    if (const auto insertText = node.insertText) return deletes ? Task(node.deleteBackward)() : insertText(typed);

    const std::string before = field.text();
    // Four bytes for each character, so that no typing makes the page too large for the screen.
    const std::size_t lengthMax = field.get(screen::keys::length).to<std::size_t>().value_or(screen::textSizeMax / 4);
    // The length counts code points, not bytes, and cuts off the end: with a length of 4, "123"
    // and a typed "45" give "1234".
    const std::string after =
        deletes ? withoutLastCharacter(before) : toUtf8(toCodePoints(before + typed).substr(0, lengthMax));
    // Typing into a full field or deleting in an empty one changes nothing, so changed is not
    // called.
    if (after == before) return;
    field.setText(after);
    if (const Task changed = node.changed) changed();
}

}  // namespace ui
