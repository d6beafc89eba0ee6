#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/ui/Animation.h"
#include "platform/ui/View.h"

// How one view controller comes up over another, and goes again. All of it belongs to the main queue.
namespace ui {

class ViewController;

// Moves a presented view from its place, by so many of its own heights, downwards.
void setTranslation(const View& view, double heights);

// One presentation or dismissal while it runs.
class TransitionContext {
public:
    TransitionContext(View view, View containerView, std::function<void(bool)> completed)
        : view(std::move(view)), containerView(std::move(containerView)), completed_(std::move(completed)) {}

    void completeTransition(bool finished);  // only the first call counts

    const View view;  // of the controller that comes or goes; it is on the screen while it is in the container
    const View containerView;

private:
    std::function<void(bool)> completed_;
};

struct Animator {
    virtual ~Animator() = default;
    virtual Duration transitionDuration() const = 0;
    virtual void animateTransition(std::shared_ptr<TransitionContext> context) = 0;
};

// Lives as long as one presentation, and may put a view of the kind "dimming" behind it.
class PresentationController {
public:
    virtual ~PresentationController() = default;

    virtual void presentationTransitionWillBegin() {}
    virtual void presentationTransitionDidEnd(bool /*completed*/) {}
    virtual void dismissalTransitionWillBegin() {}
    virtual void dismissalTransitionDidEnd(bool /*completed*/) {}
    virtual void containerViewWillLayoutSubviews() {}

    // As large as the screen. None before the presentation begins.
    const View& containerView() const { return containerView_; }

protected:
    void animateAlongsideTransition(const Task& changes) const { animate(motion_, changes); }

private:
    friend class Presentation;

    View containerView_;
    Motion motion_;
};

// Decides how a controller of the style `custom` is presented. nullptr: in the usual way.
struct TransitioningDelegate {
    virtual ~TransitioningDelegate() = default;
    virtual std::shared_ptr<PresentationController> presentationControllerForPresentedViewController() { return {}; }
    virtual std::shared_ptr<Animator> animationControllerForPresentedController() { return {}; }
    virtual std::shared_ptr<Animator> animationControllerForDismissedController() { return {}; }
};

enum class Animated { no, yes };

// One controller lying over its presenter, which owns this. It keeps the controller alive until the dismissal has
// ended.
class Presentation {
public:
    Presentation(std::shared_ptr<ViewController> presented, Task ended);

    void present(Animated animated, Task completion);
    void dismiss(Animated animated, Task completion);  // a second one only adds its completion
    // Its window has gone, or something else must take its place: no time is left for a transition.
    void endNow();
    bool isBeingDismissed() const { return state_ == State::dismissing; }

    void layOut() const;
    View dimmingView() const;
    bool showsItsView() const;

    const std::shared_ptr<ViewController> presented;

private:
    enum class State { presenting, presented, dismissing };

    void beginTransition(Animated animated, const std::shared_ptr<Animator>& animator);
    void animateInTheUsualWay(const Motion& motion);
    void transitionEnded(bool finished);

    const View containerView_ = View::make("container");
    std::shared_ptr<PresentationController> controller_;
    std::shared_ptr<TransitionContext> transition_;
    State state_ = State::presenting;
    std::vector<Task> completions_;
    Task ended_;
    Lifetime lifetime_;
};

}  // namespace ui
