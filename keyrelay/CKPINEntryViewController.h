#pragma once

#include "platform/queues/Timer.h"
#include "platform/ui/ViewController.h"
#include "vuvidir/nearby/SessionTypes.h"

// Takes the four digits that the other device shows. On the main queue.
class CKPINEntryViewController final : public ui::ViewController {
public:
    using TryPIN = std::function<void(const std::string& pin)>;

    // Without `tryPIN` it plays a device that shows 7315.
    CKPINEntryViewController(ui::Page page, TryPIN tryPIN);

    void showWithFlags(std::uint32_t flags);  // see SFPINFlags
    void _handlePairingSucceededWithCompletion(Task completion);

    void viewWillAppear() override;

private:
    void handlePasscodeFieldTextChanged();

    const ui::Label infoLabel_{page, "infoLabel"};
    const ui::TextField passcodeField_{page, "passcodeField"};
    const ui::ImageView checkmarkView_{page, "checkmarkView"};
    const TryPIN tryPIN_;
    Timer shakeEnd_, trialTimer_;
};
