#pragma once

#include "plinthos/Apps.h"
#include "plinthos/OpenedNotification.h"
#include "plinthos/PasscodePrompt.h"
#include "plinthos/Posters.h"

// The notifications of all bundles. The newest few show as banners until they are opened or cleared; one at a time may
// be open. Numbers count up, and a replaced notification keeps its own.
class Notifications {
public:
    Notifications(Compositor& compositor, const ScreenState& screen, PasscodePrompt& passcode, Apps& apps);

    Posters posters;

    // For posters.
    Result<void> add(const std::string& bundle, NotificationRequest request);
    Result<void> replace(const std::string& bundle, NotificationRequest request);
    void remove(const std::string& bundle, const std::optional<std::vector<std::string>>& identifiers);
    std::vector<NotificationRequest> delivered(const std::string& bundle) const;

    // For the user.
    std::vector<Dictionary> descriptions() const;
    void open(std::uint64_t number, Done done);
    void openSettings(const std::string& bundle, Done done);  // in its app, for its newest one
    Result<void> dismiss(std::uint64_t number);
    void forgetChoice();  // of an action that waits for the passcode
    bool closeOpened();   // whether one was open
    void putBannersAway();

    void setBannersAllowed(bool allowed);

private:
    struct Posted {
        std::string bundle;
        NotificationRequest request;
        std::size_t size = 0;
        std::unique_ptr<Layer> banner;
        bool putAway = false;

        bool continues(const Posted& earlier) const;  // its thread, for the same extension
    };

    std::uint64_t numberOf(const std::string& bundle, const std::string& identifier) const;  // 0: none
    void makeRoom(std::uint64_t newest);
    void handleBanner(std::uint64_t number, const screen::Action& action, Done done);
    void takeDefaultAction(std::uint64_t number, Done done);
    void choose(std::uint64_t number, const NotificationAction& action, Done done);
    void perform(std::uint64_t number, const std::string& actionIdentifier, Done done);
    void respond(std::uint64_t number, const std::string& actionIdentifier, Done done = {});
    Posted take(std::uint64_t number);
    void showBanners();

    Compositor& compositor_;
    const ScreenState& screen_;
    PasscodePrompt& passcode_;
    Apps& apps_;
    std::map<std::uint64_t, Posted> posted_;
    std::uint64_t lastNumber_ = 0;
    bool bannersAllowed_ = true;
    std::unique_ptr<OpenedNotification> opened_;
    Subscription authentication_;
};
