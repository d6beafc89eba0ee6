#pragma once

#include "platform/ui/Presentation.h"

// Dims the screen behind a card, and fades with it. One for each presentation; on the main queue.
class PopUpPresentationController final : public ui::PresentationController {
public:
    const ui::View& dimmingView();  // made when there is none
    void setDimmingView(ui::View view) { dimmingView_ = std::move(view); }

    void presentationTransitionWillBegin() override;
    void presentationTransitionDidEnd(bool completed) override;
    void dismissalTransitionWillBegin() override;
    void dismissalTransitionDidEnd(bool completed) override;
    void containerViewWillLayoutSubviews() override;

    bool blurBackground = false;

private:
    void removeDimmingView();

    ui::View dimmingView_;
};
