#pragma once

#include "Cardstage/kit/BottomMargin.h"
#include "Cardstage/kit/CSGCardContainerScrollView.h"
#include "Cardstage/kit/CSGDismissReason.h"
#include "platform/ui/Page.h"

// The rounded card of one page. On a phone it follows a finger, and when the page allows it a swipe carries it off.
// Owned by the page's controller; on the main queue.
class CSGCardContainerView final : private CSGCardContainerScrollView::Delegate {
public:
    using DismissHandler = std::function<void(CSGDismissReason)>;

    explicit CSGCardContainerView(ui::Page& page);

    // Does nothing without a constraint, and on a tablet. The handler runs at most once.
    void activateWithDimmingView(ui::View dimmingView, BottomMargin* bottomMarginConstraint,
                                 DismissHandler dismissHandler);
    void reactivate();

    bool swipeDismissible() const { return swipeDismissible_; }
    void setSwipeDismissible(bool dismissible);

    // The completion runs at once, or, during a drag, when the card is back in place.
    void cancelProxCardDraggingWithCompletion(Task completion);

private:
    void loaded();
    void updateScrollViewTopInset();
    double scrollViewHeight() const;
    void scrollViewDidScroll() override;
    void scrollViewDidEndScrollingAnimation() override;

    ui::Page& page_;
    bool swipeDismissible_ = false;
    BottomMargin* bottomMarginConstraint_ = nullptr;
    ui::View dimmingView_;
    DismissHandler dismissHandler_;
    Task dragCancelHandler_;
    std::optional<CSGCardContainerScrollView> flickScrollview_;
};
