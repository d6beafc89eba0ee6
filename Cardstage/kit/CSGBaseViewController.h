#pragma once

#include "Cardstage/kit/CSGCardContainerView.h"
#include "Cardstage/kit/KitLog.h"
#include "platform/ui/ViewController.h"

class CSGBaseMainController;

// One page of a card. It logs its coming and going, rides above the keyboard, and answers the action
// "handleDismissButton". Made and owned by its main controller; on the main queue.
class CSGBaseViewController : public ui::ViewController {
public:
    // `logWord` names it in the log: "Auth ViewWillAppear".
    explicit CSGBaseViewController(ui::Page page, std::string logWord = {});

    // nullptr once the card has disappeared, and for another class.
    template <class Main = CSGBaseMainController>
    std::shared_ptr<Main> mainController() const {
        return std::dynamic_pointer_cast<Main>(mainController_.lock());
    }
    void setMainController(const std::shared_ptr<CSGBaseMainController>& controller);

    void viewWillAppear() override;
    void viewDidAppear() override;
    void viewDidDisappear() override;
    void keyboardWillChange(const ui::Rect& endFrame, const ui::Motion& motion) override;

    void cancelProxCardDraggingWithCompletion(Task completion);

    // How the page ends the card; a flow that asks first overrides it. The completion is that of the main controller's
    // dismiss().
    virtual void dismissWithType(CSGDismissReason reason, Task completion = {});
    // Opens a settings page or an app once the card has gone.
    void dismissAndOpen(CSGDismissReason reason, std::string url);

    BottomMargin bottomMarginConstraint{view()};
    CSGCardContainerView containerView{page};

protected:
    virtual void handleDismissButton();
    virtual bool shouldReceiveTouch() const { return false; }  // whether a tap beside the card counts
    virtual void handleTapOutsideView();
    // Puts the spinner with its text in the place of a button, or the button back.
    void showProgressInPlaceOf(const ui::Button& button) const;
    void hideProgressInPlaceOf(const ui::Button& button) const;
    void setProgressHidden(bool hidden) const;

    const Log& log() const { return log_; }  // the flow's
    const std::string logWord;

private:
    std::weak_ptr<CSGBaseMainController> mainController_;
    Log log_ = gLogCategory_CSGCommon;
};
