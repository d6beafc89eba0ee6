#pragma once

#include "platform/accounts/AccountStore.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "platform/serverui/ServerPageController.h"

// Shows a speaker's terms over a page, as the account server has them or else from the offline document, and reports
// the user's decision once. It serves one presentation. Its owner, usually the presenter, may drop it at any time: the
// terms then go, and no handler runs. On the main queue.
class SFTermsAndConditionsManager final : private ServerPageController::Delegate {
public:
    enum class ShowWarranty { no, yes };

    SFTermsAndConditionsManager(std::weak_ptr<ui::ViewController> presenter, ShowWarranty showWarranty)
        : showWarranty_(showWarranty), termsController_(*this, std::move(presenter)) {}

    void activate();  // no handler runs inside it

    Task loadedHandler;  // the terms are about to appear
    // False also when there are no terms to show at all.
    std::function<void(bool agreed)> completionHandler;

private:
    enum class Decision { disagreed, agreed };

    Dictionary requestParameters() const;
    void loadOfflineTerms();
    void serverIsSilent();
    void _handleAgreeFromObjectModel(const ServerPageController::ObjectModel& objectModel);
    void dismissTerms(Decision decision);

    bool shouldLoadRequest(HttpClientRequest& request) override;
    void willPresent(ServerPageController::Sheet& sheet) override;
    void didFinishLoadWithError(const Error& error) override;

    const ShowWarranty showWarranty_;
    ServerPageController termsController_;
    Account account_;
    HttpUrl firstURL_;  // only its host gets the account's credentials
    bool showingOfflineTerms_ = false, reporting_ = false;
    Timer serverTimer_{Program::current().mainQueue, [this] { serverIsSilent(); }};
    Lifetime lifetime_;
};
