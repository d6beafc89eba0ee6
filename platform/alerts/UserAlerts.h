#pragma once

#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

// A question that lies on top of everything, also while the device is locked, until the user answers it.
struct UserAlert {
    enum class Answer { defaultButton, otherButton, dismissed };
    using Answered = std::function<void(Answer)>;

    std::string header, message;
    std::string defaultButton, otherButton;  // without the second there is one button
    std::string identifier;                  // by which its program can take it back

    static void fields(auto& alert, auto field) {
        field("header", alert.header);
        field("message", alert.message);
        field("defaultButton", alert.defaultButton);
        field("otherButton", alert.otherButton);
    }
};

// What shows alerts. Published in the Program by whoever has a screen. Called on the main queue.
struct UserAlerts {
    virtual ~UserAlerts() = default;
    // The answer comes once, later, on the main queue; never after an error.
    virtual Result<void> show(const UserAlert& alert, UserAlert::Answered answered) = 0;
    // Takes back those with this identifier that are still up. Their answer is "dismissed".
    virtual void withdraw(std::string_view identifier) = 0;
};

// Through the running program's UserAlerts; POSIX 45 where it has none.
Result<void> showUserAlert(const UserAlert& alert, UserAlert::Answered answered);
void withdrawUserAlert(std::string_view identifier);

// What opens a page of the settings ("settings:page=..."), which takes more rights than opening other URLs.
// Published in the Program by whoever can open apps. For any queue.
struct SettingsOpener {
    virtual ~SettingsOpener() = default;
    virtual void openSensitiveURL(std::string_view url) = 0;
};

// A user who is played by a test or a tool: alerts stay up until answer() is called.
class ScriptedAlerts final : public UserAlerts {
public:
    Result<void> show(const UserAlert& alert, UserAlert::Answered answered) override;
    void withdraw(std::string_view identifier) override;
    void answer(UserAlert::Answer answer);  // the oldest alert that is still up

    std::vector<UserAlert> shown;  // all, answered or not

private:
    std::vector<std::pair<std::string, UserAlert::Answered>> waiting_;
};
