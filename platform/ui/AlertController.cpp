/*
 * Builds the page of an alert from its texts and actions, and dismisses it on the first answer.
 * Each button carries its place in the sorted list as its name, and the page uses that name to
 * find the handler.
 */
#include "platform/ui/AlertController.h"

#include <algorithm>

namespace ui {
namespace {

// The answer that stands out comes first, and the way out last.
int placeOf(const AlertAction& action) {
    // Tested first, so a preferred cancel action leads as well.
    if (action.preferred) return 0;
    return action.style == AlertAction::Style::cancel ? 2 : 1;
}

class AlertController final : public ViewController {
public:
    AlertController(std::string title, std::string message, std::vector<AlertAction> actions)
        : ViewController(Page("Alert")) {
        page.setStyle(screen::styles::alert);
        addText(screen::kinds::title, std::move(title));
        addText(screen::kinds::text, std::move(message));
        // Stable, so equals keep the caller's order: cancel, delete, preferred OK becomes OK,
        // delete, cancel.
        std::ranges::stable_sort(actions, {}, placeOf);
        for (std::size_t index = 0; index < actions.size(); ++index)
            addButton(std::to_string(index), std::move(actions[index]));
    }

private:
    void addText(const char* kind, std::string text) {
        if (text.empty()) return;
        const auto label = View::make(kind).as<Label>();
        label.setText(std::move(text));
        page.section(screen::kinds::content).addSubview(label);
    }

    void addButton(const std::string& name, AlertAction action) {
        const auto button = View::make(screen::kinds::button).as<Button>();
        button.setTitle(std::move(action.title));
        button.setAction(name);
        button.set("style", action.preferred ? "strong" : "plain");
        if (action.style == AlertAction::Style::cancel) button.set("cancels", true);
        if (action.style == AlertAction::Style::destructive) button.setTintColor(Color::red);
        page.section(screen::kinds::buttons).addSubview(button);
        page.on(name, [this, handler = std::move(action.handler)] {
            // Only the first tap counts. Another one while the alert is leaving would dismiss
            // again and run a second handler. The handler goes along as the completion, so it runs
            // after the dismissal.
            if (!std::exchange(answered_, true)) dismissViewController(Animated::yes, handler);
        });
    }

    bool answered_ = false;
};

}  // namespace

std::shared_ptr<ViewController> makeAlert(std::string title, std::string message, std::vector<AlertAction> actions) {
    return std::make_shared<AlertController>(std::move(title), std::move(message), std::move(actions));
}

}  // namespace ui
