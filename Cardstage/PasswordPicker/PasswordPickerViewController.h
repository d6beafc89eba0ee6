#pragma once

#include "Cardstage/kit/CSGBaseViewController.h"
#include "platform/apps/SavedPasswords.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

class PasswordPickerViewController;

struct PickedCredential {
    std::string user;
    SecureBytes password;
};

// Both reports come in one turn of the main queue, in this order, and once.
struct PasswordPickerDelegate {
    virtual ~PasswordPickerDelegate() = default;
    // Nothing: the user has cancelled.
    virtual void passwordViewController(const PasswordPickerViewController& picker,
                                        const std::optional<PickedCredential>& selectedCredential) = 0;
    virtual void passwordViewControllerDidFinish(const PasswordPickerViewController& picker) = 0;
};

// Lets the device's owner choose one of the saved passwords for an app or a site. It shows sites and user names only,
// and reads the one password that is chosen. When it has reported it takes itself away. On the main queue.
class PasswordPickerViewController final : public CSGBaseViewController, public ui::TransitioningDelegate {
public:
    // Ready to be presented; nullptr when its page cannot be loaded.
    static std::shared_ptr<PasswordPickerViewController> make(SFAutoFillContext asker,
                                                              std::weak_ptr<PasswordPickerDelegate> delegate);
    PasswordPickerViewController(ui::Page page, SFAutoFillContext asker,
                                 std::weak_ptr<PasswordPickerDelegate> delegate);

    // Asks for the passcode, unless the device is unlocked and it was given for a picker within the grace period.
    // Nothing is listed before that. The completion comes later, and not once the picker is gone,
    // which also takes its question back.
    void authenticate(std::function<void(bool success)> completion);

    Duration authenticationGracePeriod = 45s;

private:
    void viewDidAppear() override;
    void handleDismissButton() override { finish({}); }
    bool shouldReceiveTouch() const override { return true; }
    void handleTapOutsideView() override { finish({}); }
    std::shared_ptr<ui::PresentationController> presentationControllerForPresentedViewController() override;

    void list();
    void chooseNothing();
    void handleChooseButton();
    void finish(const std::optional<PickedCredential>& credential);

    const SFAutoFillContext asker_;
    std::weak_ptr<PasswordPickerDelegate> delegate_;
    std::vector<SavedPassword> rows_;

    const ui::Label infoLabel_{page, "infoLabel"}, errorLabel_{page, "errorLabel"};
    const ui::Picker pickerView_{page, "pickerView"};
    const ui::Button chooseButton_{page, "chooseButton"};
    ui::View dimmingView_;
    Subscription passcodePrompt_;
};
