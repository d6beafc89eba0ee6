#pragma once

#include <map>

#include "platform/plinthos/Scene.h"
#include "platform/ui/View.h"

namespace ui {

// A finger that pulls the card. Distances and speeds are downwards, in points.
struct PanRecognizer {
    std::function<void(double distance)> moved;
    std::function<void(double pointsPerSecond)> ended;
};

// A tree of elements, and what happens when the user acts on them. Its owner, a ViewController, reads and writes it at
// once, on the main queue; the changes of one turn reach the screen together. Most come from a Pagebook.
class Page {
public:
    static constexpr double heightWithoutRenderer = 400, digitPadHeight = 216;

    explicit Page(std::string identifier = {}, std::string pagebook = {});  // an empty one
    static Page broken(std::string identifier, Error why);                  // showing it ends its window
    Page(Page&&) = default;

    std::string identifier() const;
    const Error& error() const { return error_; }

    View view() const { return root_; }
    View outlet(std::string_view name) const;
    // The element that holds the page's "content", its "buttons" or is its "close"; made when first asked for.
    View section(const char* kind) const;
    void setStyle(const char* style) const;  // of screen::styles; without one, as it is presented

    void on(std::string action, Task handler);  // replaces an earlier one
    std::vector<std::string> unhandledActions() const;
    void onTapBeside(Task handler);  // beside the card
    void setPanRecognizer(PanRecognizer recognizer);

    // At most one field of a page has the focus.
    void setFirstResponder(const TextField& field);
    void resignFirstResponder() { setFirstResponder({}); }
    TextField firstResponder() const;
    Rect keyboardFrame() const;  // on the screen; without a height unless digits are asked for

    double height() const { return height_; }  // of the card, as the renderer has last reported it

    void handle(const screen::Action& action);

    Task keyboardMayHaveChanged;  // for the controller

private:
    void run(const std::string& action);
    void edit(const TextField& field, const screen::Action& action);

    View root_;
    Error error_;
    std::map<std::string, Task> actions_;
    Task tappedBeside_;
    PanRecognizer panRecognizer_;
    double height_ = heightWithoutRenderer;
};

}  // namespace ui
