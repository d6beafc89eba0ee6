#include "Cardstage/kit/CSGCardContainerView.h"

#include <algorithm>

#include "Cardstage/kit/KitLog.h"
#include "platform/plinthos/Display.h"
#include "vuvidir/SFDeviceModel.h"

CSGCardContainerView::CSGCardContainerView(ui::Page& page) : page_(page) { loaded(); }

void CSGCardContainerView::loaded() {
    if (SFDeviceModelCodeGet() == 1) page_.view().set("cornerRadius", 34.0);
}

void CSGCardContainerView::activateWithDimmingView(ui::View dimmingView, BottomMargin* bottomMarginConstraint,
                                                   DismissHandler dismissHandler) {
    if (!bottomMarginConstraint || screen::isTablet()) return;
    dimmingView_ = std::move(dimmingView);
    bottomMarginConstraint_ = bottomMarginConstraint;
    dismissHandler_ = std::move(dismissHandler);
    if (!flickScrollview_) flickScrollview_.emplace(static_cast<Delegate&>(*this), scrollViewHeight());
    updateScrollViewTopInset();

    const auto moved = [this](double distance) {
        if (!flickScrollview_->isDragging()) flickScrollview_->setHeight(scrollViewHeight());
        flickScrollview_->fingerMoved(distance);
    };
    page_.setPanRecognizer({moved, [this](double speed) { flickScrollview_->fingerLifted(speed); }});
}

void CSGCardContainerView::reactivate() {
    activateWithDimmingView(dimmingView_, bottomMarginConstraint_, dismissHandler_);
}

double CSGCardContainerView::scrollViewHeight() const { return page_.height() + 20; }

void CSGCardContainerView::setSwipeDismissible(bool dismissible) {
    const bool hasMoved = flickScrollview_ && flickScrollview_->contentOffset() != flickScrollview_->height();
    if (hasMoved && !dismissible) dimmingView_.setAlpha(1);  // nothing else would bring it back
    swipeDismissible_ = dismissible;
    updateScrollViewTopInset();
}

void CSGCardContainerView::updateScrollViewTopInset() {
    if (flickScrollview_) flickScrollview_->setMayReachZero(swipeDismissible_);
}

void CSGCardContainerView::scrollViewDidScroll() {
    const double offset = flickScrollview_->contentOffset(), originalContentOffsetY = flickScrollview_->height();
    bottomMarginConstraint_->setDrag(offset - originalContentOffsetY);
    if (swipeDismissible_) dimmingView_.setAlpha(std::clamp(offset / originalContentOffsetY, 0.0, 1.0));
    if (offset != 0 || !swipeDismissible_ || flickScrollview_->isSettling()) return;
    if (const auto dismissHandler = std::exchange(dismissHandler_, nullptr)) dismissHandler(CSGDismissReasonSwipedAway);
}

void CSGCardContainerView::cancelProxCardDraggingWithCompletion(Task completion) {
    const bool wasDragging = flickScrollview_ && flickScrollview_->isDragging();
    if (flickScrollview_) flickScrollview_->returnToRest();
    if (const Task pending = std::exchange(dragCancelHandler_, nullptr)) {
        gLogCategory_CSGCommon.fault("### _dragCancelHandler should always be nil here.");
        pending();
    } else if (wasDragging) {
        dragCancelHandler_ = std::move(completion);
        return;
    }
    if (completion) completion();
}

void CSGCardContainerView::scrollViewDidEndScrollingAnimation() {
    if (const Task pending = std::exchange(dragCancelHandler_, nullptr)) pending();
}
