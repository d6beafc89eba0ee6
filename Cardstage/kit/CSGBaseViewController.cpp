#include "Cardstage/kit/CSGBaseViewController.h"

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/Opening.h"

CSGBaseViewController::CSGBaseViewController(ui::Page page, std::string logWord)
    : ViewController(std::move(page)), logWord(std::move(logWord)) {
    this->page.on("handleDismissButton", [this] { handleDismissButton(); });
    this->page.onTapBeside([this] {
        if (shouldReceiveTouch()) handleTapOutsideView();
    });
}

void CSGBaseViewController::setMainController(const std::shared_ptr<CSGBaseMainController>& controller) {
    mainController_ = controller;
    if (controller) log_ = controller->flow.log;
}

void CSGBaseViewController::viewWillAppear() {
    if (!logWord.empty()) log_.info("%{public}s ViewWillAppear", logWord);
}

void CSGBaseViewController::viewDidAppear() {
    const auto* navigation = dynamic_cast<CSGCommonNavController*>(navigationController());
    if (!navigation || !view().get(screen::keys::style).isNull()) return;  // it is not drawn as a card
    containerView.activateWithDimmingView(navigation->dimmingView(), &bottomMarginConstraint, [this](auto reason) {
        if (const auto main = mainController()) main->dismiss(reason);
    });
}

void CSGBaseViewController::viewDidDisappear() {
    if (!logWord.empty()) log_.info("%{public}s ViewDidDisappear", logWord);
}

void CSGBaseViewController::keyboardWillChange(const ui::Rect& endFrame, const ui::Motion& motion) {
    ui::animate(motion, [&] { bottomMarginConstraint.setKeyboard(endFrame.height); });
}

void CSGBaseViewController::cancelProxCardDraggingWithCompletion(Task completion) {
    containerView.cancelProxCardDraggingWithCompletion(std::move(completion));
}

void CSGBaseViewController::dismissWithType(CSGDismissReason reason, Task completion) {
    if (const auto main = mainController()) main->dismiss(reason, std::move(completion));
}

void CSGBaseViewController::dismissAndOpen(CSGDismissReason reason, std::string url) {
    dismissWithType(reason, [log = log_, url = std::move(url)] { CSGOpenSettings(log, url); });
}

void CSGBaseViewController::handleDismissButton() {
    log_.info("Dismiss button");
    dismissWithType(CSGDismissReasonUserClosed);
}

void CSGBaseViewController::handleTapOutsideView() {
    log_.info("Dismissing on tap outside view");
    dismissWithType(CSGDismissReasonTapOutside);
}

void CSGBaseViewController::showProgressInPlaceOf(const ui::Button& button) const {
    button.setHidden(true);
    setProgressHidden(false);
}

void CSGBaseViewController::hideProgressInPlaceOf(const ui::Button& button) const {
    button.setHidden(false);
    setProgressHidden(true);
}

void CSGBaseViewController::setProgressHidden(bool hidden) const {
    for (const char* outlet : {"progressView", "progressLabel", "progressSpinner", "activityIndicatorView"})
        page.outlet(outlet).setHidden(hidden);
}
