#pragma once

#include "platform/ui/Page.h"
#include "platform/ui/Presentation.h"

namespace ui {

class NavigationController;

enum class ModalPresentationStyle { fullScreen = 0, formSheet = 2, custom = 4 };  // all but the first are cards
enum class ModalTransitionStyle { coverVertical = 0, crossDissolve = 2 };

// A bit for each screen::Orientation, by its number.
using OrientationMask = unsigned;
inline constexpr OrientationMask portraitOnly = 2, allOrientations = 30;

// Owns one page, or shows a child's in its place. Lives in a shared_ptr, on the main queue. The four appearance calls
// come in order; a "will" may be taken back by the opposite one. What is presented over a controller does not make it
// disappear.
class ViewController : public std::enable_shared_from_this<ViewController> {
public:
    explicit ViewController(Page page = Page());
    virtual ~ViewController();

    virtual void viewWillAppear() {}
    virtual void viewDidAppear() {}
    virtual void viewWillDisappear() {}
    virtual void viewDidDisappear() {}
    // The page's first responder has brought the keyboard, or let it go; then its frame has no height.
    virtual void keyboardWillChange(const Rect& /*endFrame*/, const Motion& /*motion*/) {}
    virtual OrientationMask supportedInterfaceOrientations() const { return allOrientations; }

    View view() const { return page.view(); }
    bool isInWindow() const { return appearance_ != Appearance::hidden; }

    // Over this one's outermost parent, and over whatever that presents already. The presenter keeps the controller
    // alive. Completions come later, and always: also when the window goes first.
    virtual void presentViewController(std::shared_ptr<ViewController> controller, Animated animated,
                                       Task completion = {});
    // Takes this controller away, with all that lies over it.
    void dismissViewController(Animated animated, Task completion = {});
    std::shared_ptr<ViewController> presentedViewController() const;

    // The child's page shows in place of this one's. It hears viewWillAppear() before the call returns.
    void setChildViewController(std::shared_ptr<ViewController> child);
    const std::shared_ptr<ViewController>& childViewController() const { return child_; }
    ViewController* parentViewController() const { return parent_; }
    NavigationController* navigationController() const;

    // A controller may be its own delegate; any other it keeps alive.
    void setTransitioningDelegate(const std::shared_ptr<TransitioningDelegate>& delegate);
    std::shared_ptr<TransitioningDelegate> transitioningDelegate() const { return transitioningDelegate_.lock(); }

    // For timers, animations and sessions: the callback does nothing once the controller is gone.
    template <class Callback>
    auto guard(Callback callback) {
        return weakly(this, [callback = std::move(callback)](ViewController&, auto&&... arguments) mutable {
            callback(std::forward<decltype(arguments)>(arguments)...);
        });
    }

    Page page;
    ModalPresentationStyle modalPresentationStyle = ModalPresentationStyle::fullScreen;
    ModalTransitionStyle modalTransitionStyle = ModalTransitionStyle::coverVertical;

private:
    friend class NavigationController;
    friend class Presentation;
    friend class Window;
    enum class Appearance { hidden, appearing, visible, disappearing };
    enum class Towards { hidden, visible };

    void beginAppearance(Towards towards);
    void endAppearance();
    void endChangeOfChild();
    void endPresentation();
    void updateKeyboard();
    ViewController& outermost();
    ViewController& innermost();

    Appearance appearance_ = Appearance::hidden;
    ViewController *parent_ = nullptr, *presenter_ = nullptr;
    std::shared_ptr<ViewController> child_, leavingChild_;
    std::unique_ptr<Presentation> presentation_;  // of what lies over this one
    std::weak_ptr<TransitioningDelegate> transitioningDelegate_;
    std::shared_ptr<TransitioningDelegate> keptDelegate_;
    double keyboardHeight_ = 0;
};

}  // namespace ui
