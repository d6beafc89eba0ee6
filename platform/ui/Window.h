#pragma once

#include "platform/plinthos/Stage.h"
#include "platform/ui/ViewController.h"

namespace ui {

class Turn;

// A program's layer of the screen, filled by a view controller and all that it presents. At the end of each turn it
// sends what has changed, and it brings the user's actions to their pages. Belongs to the main queue.
class Window : public screen::Content {
public:
    // `style`, of screen::styles, is that of the root's pages unless they have their own.
    Window(std::shared_ptr<ViewController> root, std::shared_ptr<screen::Stage> stage,
           const char* style = screen::styles::full);

    void appear() override;
    void handle(const screen::Action& action) override;
    void disappear() override;

    const std::shared_ptr<ViewController> root;

private:
    // One page of the scene. It keeps the number of the outer controller's view while the inner one changes.
    struct Sheet {
        ViewController* outer;
        const Presentation* presentation;  // nullptr for the root
    };

    std::vector<Sheet> sheets() const;
    screen::Element describe(const Sheet& sheet, std::vector<screen::Change>& animated) const;
    void send();

    const std::shared_ptr<screen::Stage> stage_;
    const char* const style_;
    screen::Scene sent_;
    std::weak_ptr<ViewController> dragged_;  // a finger stays with the page on which it began
    std::vector<Subscription> whileShown_;
};

}  // namespace ui
