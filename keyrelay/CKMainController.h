#pragma once

#include "keyrelay/CKKeyboardViewController.h"
#include "keyrelay/CKPINEntryViewController.h"
#include "platform/queues/Backoff.h"
#include "platform/ui/NavigationController.h"
#include "platform/ui/Pagebook.h"
#include "platform/usernotes/NotificationExtension.h"
#include "vuvidir/SFRemoteAutoFillSessionHelper.h"
#include "vuvidir/SFRemoteInteractionSession.h"
#include "vuvidir/SFRemoteTextInputClient.h"

// Fills the notification of a nearby device. When that wants text, it is this device's keyboard for its field; when it
// wants a password, it takes the PIN that the other shows, and conveyd goes on with the picker. Lives in a shared_ptr,
// on the main queue.
class CKMainController final : public ui::ViewController {
public:
    explicit CKMainController(std::shared_ptr<NotificationExtensionContext> context);

    void didReceiveNotification(const NotificationRequest& notification);

    void viewDidAppear() override;
    void viewWillDisappear() override;

private:
    enum class DisplayMode { invalid, autoFill, keyboard };
    enum class Trial { none, keyboard, pin };  // pages for a device that is not there

    void keyboardEnsureActive();
    void connectKeyboard();
    void remoteFieldDidChange(const TextFieldState& state);
    void autoFillEnsureActive();
    void pairingDidRespond(bool succeeded, const kondu::Reply<Error>& completion);
    void endSessions();

    void showKinvaleKeyboardUI();
    void showPINEntryUIWithFlags(std::uint32_t flags);
    void transitionToViewControllerWhenReady(std::shared_ptr<ViewController> controller);
    void showDeferred();
    void dismissWithDeferral();

    const std::shared_ptr<NotificationExtensionContext> context_;
    const ui::Pagebook mainPagebook_{"KinvaleKeyboard"};
    CRSessionInfo sessionInfo_;
    std::optional<Uuid> deviceID_;
    DisplayMode displayMode_ = DisplayMode::invalid;
    Trial trial_ = Trial::none;

    std::shared_ptr<ui::NavigationController> vcNav_;
    std::shared_ptr<CKKeyboardViewController> vcKeyboard_;
    std::shared_ptr<CKPINEntryViewController> vcPINEntry_;
    std::shared_ptr<ViewController> vcDeferred_;
    bool uiLockActive_ = true;  // until the connecting page could be read
    Timer uiLockTimer_, trialTimer_, dismissTimer_;

    std::optional<SFRemoteTextInputClient> rtiClient_;
    std::optional<SFRemoteInteractionSession> riSession_;
    Backoff reconnection_;  // of the keyboard; conveyd takes the notification away once its device is gone
    std::optional<SFRemoteAutoFillSessionHelper> rafHelper_;
    bool paired_ = false;
};
