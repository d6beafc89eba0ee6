#include "Cardstage/common/setup/ExitConfirmation.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/CSGLocalized.h"
#include "platform/ui/AlertController.h"

namespace {

bool isUnderAlert(const ui::ViewController& controller) {
    const auto above = controller.presentedViewController();
    return above && (above->view().get(screen::keys::style) == screen::styles::alert || isUnderAlert(*above));
}

}  // namespace

void confirmExit(CSGBaseViewController& page, std::string_view messageKey, Task exit, Task cancelled) {
    const auto main = page.mainController();
    if (!main || main->dismissed() || isUnderAlert(page)) return;
    if (page.containerView.swipeDismissible()) return exit();

    const auto answer = [&](const char* button, Task then) {
        return page.guard([log = main->flow.log, button, then] {
            log.info("Exit Setup alert %{public}s button", button);
            if (then) then();
        });
    };
    std::vector<ui::AlertAction> actions{
        {.title = CSGLocalizedString("CANCEL"),
         .handler = answer("cancel", std::move(cancelled)),
         .style = ui::AlertAction::Style::cancel},
        {.title = CSGLocalizedString("EXIT_SETUP_BUTTON"),
         .handler = answer("exit", std::move(exit)),
         .preferred = true},
    };
    page.presentViewController(
        ui::makeAlert(CSGLocalizedString("EXIT_SETUP_TITLE"), CSGLocalizedString(messageKey), std::move(actions)),
        ui::Animated::yes);
}
