#pragma once

#include "platform/queues/Time.h"
#include "platform/ui/Style.h"
#include "platform/values/Value.h"

// Handles on the elements of a page: `ui::Button pairButton_{page, "pairButton"};`. Copies are the same element. One
// for an outlet that the page lacks reads as false, takes every write and does nothing. All belong to the main queue.
namespace ui {

class Page;
struct Node;

class View {
public:
    View() = default;
    View(const Page& page, std::string_view outlet);
    explicit View(std::shared_ptr<Node> node, std::string part = {}) : node_(std::move(node)), part_(std::move(part)) {}
    static View make(std::string kind);  // a new element that is on no page yet

    explicit operator bool() const { return node_ != nullptr; }
    bool operator==(const View&) const = default;

    // The same element, or the one of which this is a part, as another class.
    template <class Kind>
    Kind as() const {
        return Kind(node_, part_);
    }
    View whole() const { return View(node_); }

    bool hidden() const;  // a hidden element takes no room
    void setHidden(bool hidden) const;
    double alpha() const;  // at 0 it keeps its room, but is neither seen nor tapped
    void setAlpha(double alpha) const;
    bool enabled() const;
    void setEnabled(bool enabled) const;
    void setTintColor(std::optional<Color> color) const;
    void setBackgroundColor(std::optional<Color> color) const;
    void setAccessibilityLabel(std::string words) const;
    void shake() const;

    // For a child of an overlay that is placed by hand.
    Rect frame() const;
    void setFrame(const Rect& frame) const;
    void addSubview(const View& child) const;
    void removeSubview(const View& child) const;
    void setAction(std::string action) const;  // which of the page's a tap runs

    // Any property, by the name that the renderer knows.
    const Value& get(std::string_view property) const;
    void set(std::string_view property, Value value) const;
    std::optional<Color> color(std::string_view property) const;
    void setColor(std::string_view property, std::optional<Color> color) const;

    const std::shared_ptr<Node>& node() const { return node_; }

private:
    std::string key(std::string_view property) const;

    std::shared_ptr<Node> node_;
    std::string part_;
};

class Label : public View {
public:
    using View::View;

    std::string text() const;
    void setText(std::string text) const;
    void setAttributedText(const AttributedText& text) const;
    void setTextColor(Color color) const;
    std::optional<Font> font() const;  // nothing: the theme's
    void setFont(const Font& font) const;
    // A generous estimate of the room that the text needs; the same with and without a renderer.
    double fittedHeight(double width) const;
};

class ImageView : public View {
public:
    using View::View;

    Image image() const;
    void setImage(const Image& image) const;
};

// A button, a link or the close cross.
class Button : public ImageView {
public:
    using ImageView::ImageView;

    std::string title() const;
    void setTitle(std::string title) const;
};

// A spinner with a text. It shows exactly while it turns.
class Progress : public Label {
public:
    using Label::Label;

    void startAnimating() const { setHidden(false); }
    void stopAnimating() const { setHidden(true); }
};

class Bar : public View {
public:
    using View::View;

    void setProgress(double fraction) const;
};

class Picker : public View {
public:
    using View::View;

    std::vector<std::string> rows() const;
    void setRows(const std::vector<std::string>& rows) const;  // the choice stays where it can, else it is the first
    std::optional<std::size_t> selectedRow() const;            // nothing: there are no rows
    void selectRow(std::int64_t row) const;                    // one that is not there changes nothing
    void setUsesDynamicRowHeight(bool uses) const;
    void onSelect(Task selected) const;  // by the user
};

// A field, or the boxes of a code. Return runs the page's action that the file names.
class TextField : public Label {
public:
    using Label::Label;

    enum class Keyboard { letters, digits };

    void setPlaceholder(std::string text) const;
    void setSecure(bool secure) const;
    void setKeyboard(Keyboard keyboard) const;
    void setLength(std::size_t characters) const;  // it takes no more; a code has as many boxes
    // A bar over the keyboard, whose one button does what Return does. Empty: none.
    void setAccessoryButton(std::string title) const;

    void onChange(Task changed) const;  // by the user
    // For one that keeps the text itself: the keys come here and change nothing.
    void setKeyInput(std::function<void(const std::string&)> insertText, Task deleteBackward) const;
};

// A named number and switch of the page, which a feature's own kind of element may read.
class Constraint : private View {
public:
    Constraint() = default;
    Constraint(const Page& page, std::string_view name);

    using View::get;
    using View::set;
    using View::operator bool;

    double constant() const;
    void setConstant(double constant) const;
    bool active() const;
    void setActive(bool active) const;
};

}  // namespace ui
