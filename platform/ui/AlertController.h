#pragma once

#include "platform/ui/ViewController.h"

namespace ui {

struct AlertAction {
    enum class Style { normal, cancel, destructive };

    std::string title;
    Task handler;  // runs when the alert has gone
    Style style = Style::normal;
    bool preferred = false;  // stands out, and has the focus
};

// A question in the middle of the screen: `presentViewController(ui::makeAlert(title, message, {...}), Animated::yes)`.
// A tap on an action dismisses it. Escape is the cancel action.
std::shared_ptr<ViewController> makeAlert(std::string title, std::string message, std::vector<AlertAction> actions);

}  // namespace ui
