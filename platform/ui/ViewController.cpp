/*
 * Keeps view controllers in step with what is on screen. Appearance has two halves:
 * beginAppearance() calls the "will" methods and endAppearance() the "did" methods, and both pass
 * on to the child. A parent swaps children in setChildViewController() and finishes that later on
 * the queue. Presenting goes through the outermost controller, which owns the presentation;
 * parent_ and presenter_ are plain pointers back and have to be cleared by the side that goes
 * away. Callbacks may change any of this, so state is checked again after them.
 */
#include "platform/ui/ViewController.h"

#include "platform/ui/NavigationController.h"
#include "platform/ui/Turn.h"

namespace ui {

ViewController::ViewController(Page page) : page(std::move(page)) {
    // The page calls back into this object, so the controller must stay where it was made.
    this->page.keyboardMayHaveChanged = [this] { updateKeyboard(); };
}

ViewController::~ViewController() {
    // Others may still hold these children. One that was meanwhile given to another parent keeps
    // that parent.
    for (const auto& child : {child_, leavingChild_})
        if (child && child->parent_ == this) child->parent_ = nullptr;
    if (presentation_) presentation_->presented->presenter_ = nullptr;
}

ViewController& ViewController::outermost() { return parent_ ? parent_->outermost() : *this; }

ViewController& ViewController::innermost() { return child_ ? child_->innermost() : *this; }

// Finds the nearest one above, passing over parents of other kinds.
NavigationController* ViewController::navigationController() const {
    if (!parent_) return nullptr;
    auto* navigation = dynamic_cast<NavigationController*>(parent_);
    return navigation ? navigation : parent_->navigationController();
}

void ViewController::setTransitioningDelegate(const std::shared_ptr<TransitioningDelegate>& delegate) {
    transitioningDelegate_ = delegate;
    // A controller that is its own delegate is not kept, since a strong reference to itself would
    // stop it from ever being freed.
    keptDelegate_ = dynamic_cast<ViewController*>(delegate.get()) == this ? nullptr : delegate;
}

void ViewController::presentViewController(std::shared_ptr<ViewController> controller, Animated animated,
                                           Task completion) {
    if (parent_) return parent_->presentViewController(std::move(controller), animated, std::move(completion));
    const auto self = shared_from_this();
    // A presentation on its way out is ended at once to make room; otherwise the new controller
    // would be put on top of the one that is leaving.
    if (presentation_ && presentation_->isBeingDismissed()) presentation_->endNow();
    // Nothing can be presented from here now, or the controller already has a presenter. The
    // completion still runs, but later on the queue, so that the caller is not called back from
    // inside its own call.
    if (!isInWindow() || appearance_ == Appearance::disappearing || controller->presenter_) {
        if (completion) Turn::current()->queue->async(std::move(completion));
    } else if (presentation_) {
        // Something is already shown, so the request moves up the chain to the topmost controller.
        presentation_->presented->presentViewController(std::move(controller), animated, std::move(completion));
    } else {
        controller->presenter_ = this;
        // Runs when the presentation is over. It clears presenter_ first, because the presented
        // controller is reached through presentation_, which the next step destroys.
        presentation_ = std::make_unique<Presentation>(controller, [this] {
            presentation_->presented->presenter_ = nullptr;
            presentation_ = nullptr;
            Turn::current()->somethingChanged();
        });
        presentation_->present(animated, std::move(completion));
    }
}

// Takes away the outermost controller around this one, not what it presents itself. If nobody
// presents it, just the completion runs.
void ViewController::dismissViewController(Animated animated, Task completion) {
    if (const ViewController* presenter = outermost().presenter_)
        presenter->presentation_->dismiss(animated, std::move(completion));
    else if (completion)
        Turn::current()->queue->async(std::move(completion));
}

std::shared_ptr<ViewController> ViewController::presentedViewController() const {
    if (parent_) return parent_->presentedViewController();
    return presentation_ ? presentation_->presented : nullptr;
}

void ViewController::endPresentation() {
    if (presentation_) presentation_->endNow();
}

void ViewController::setChildViewController(std::shared_ptr<ViewController> child) {
    const auto self = shared_from_this();
    if (child == child_) return;
    // There is room for one leaving child, so a change that is still unfinished is ended first.
    if (const auto earlier = std::exchange(leavingChild_, nullptr)) earlier->endAppearance();
    const auto leaving = leavingChild_ = std::exchange(child_, child);
    if (child) child->parent_ = this;

    const auto turn = Turn::current();
    turn->somethingChanged();
    turn->queue->async(guard([this] { endChangeOfChild(); }));
    if (leaving) leaving->beginAppearance(Towards::hidden);
    // Asked again because the leaving child's callbacks may already have set another one. While
    // this controller is hidden or disappearing, the new child is not told to appear.
    if (child && child == child_ && (appearance_ == Appearance::appearing || appearance_ == Appearance::visible))
        child->beginAppearance(Towards::visible);
}

void ViewController::endChangeOfChild() {
    if (const auto leaving = std::exchange(leavingChild_, nullptr)) {
        leaving->endAppearance();
        // A child that came back in the meantime keeps its parent, and so does one that leaves a
        // navigation controller.
        if (leaving != child_ && !dynamic_cast<NavigationController*>(this)) leaving->parent_ = nullptr;
    }
    // While this controller is still appearing the child waits; endAppearance() comes here again
    // once it is visible.
    if (const auto child = child_; child && appearance_ == Appearance::visible) child->endAppearance();
}

void ViewController::beginAppearance(Towards towards) {
    const auto self = shared_from_this();
    const bool comes = towards == Towards::visible;
    // Already going or gone that way, so repeated calls give one "will" callback.
    if (comes == (appearance_ == Appearance::appearing || appearance_ == Appearance::visible)) return;
    const Appearance begun = appearance_ = comes ? Appearance::appearing : Appearance::disappearing;
    if (comes)
        viewWillAppear();
    else
        viewWillDisappear();
    // If the callback turned the appearance round, the child is not sent the outdated direction.
    if (const auto child = child_; child && appearance_ == begun) child->beginAppearance(towards);
}

void ViewController::endAppearance() {
    const auto self = shared_from_this();
    if (appearance_ == Appearance::appearing) {
        appearance_ = Appearance::visible;
        viewDidAppear();
        // The child's viewDidAppear() thus follows its parent's.
        endChangeOfChild();
    } else if (appearance_ == Appearance::disappearing) {
        appearance_ = Appearance::hidden;
        // With the state already hidden this finishes just a leaving child, so the present one is
        // ended on the next line, before this controller's own viewDidDisappear().
        endChangeOfChild();
        if (const auto child = child_) child->endAppearance();
        viewDidDisappear();
    }
}

void ViewController::updateKeyboard() {
    const Rect frame = page.keyboardFrame();
    // Stores the new height and compares the old one: a keyboard that moves but keeps its height
    // is not reported.
    if (std::exchange(keyboardHeight_, frame.height) != frame.height) keyboardWillChange(frame, cardMotion);
}

}  // namespace ui
