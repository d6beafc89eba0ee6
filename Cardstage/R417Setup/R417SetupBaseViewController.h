#pragma once

#include "Cardstage/R417Setup/R417SetupMainController.h"
#include "Cardstage/common/setup/ExitConfirmation.h"

// A page of the speaker's card, on any page of the kit: `class X final : public R417SetupPage<ResultPage>`. Unless it
// can be swiped away, closing it asks whether the setup is to end.
template <class KitPage>
class R417SetupPage : public KitPage {
public:
    using KitPage::KitPage;

    // A completion runs in place of the dismissal.
    void dismissWithType(CSGDismissReason reason, Task completion = {}) override {
        const auto exit = [this, reason, completion] {
            if (completion) return completion();
            if (const auto main = mainController()) main->dismiss(reason);
        };
        confirmExit(*this, "EXIT_SETUP_MESSAGE_ROOMEL", exit, [this] {
            if (const auto main = mainController()) main->showKeyboard();
        });
    }

    std::shared_ptr<R417SetupMainController> mainController() const {
        return KitPage::template mainController<R417SetupMainController>();
    }

protected:
    bool isInTestMode() const {
        const auto main = mainController();
        return main && main->isInTestMode();
    }
    // `tellSession([](auto& session) { session.termsAgreed(); })`
    void tellSession(const std::function<void(SFDeviceSetupR417Session&)>& answer) const {
        if (const auto main = mainController()) answer(main->setupSession);
    }
};

using R417SetupBaseViewController = R417SetupPage<CSGBaseViewController>;
