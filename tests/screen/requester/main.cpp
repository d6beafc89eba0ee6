// Asks the home process for alerts and notifications, and prints what it hears. Reads one JSON dictionary a line:
//
//   {"do": "raise", "id": NAME, "service": ..., "class": ..., "userInfo": {...}}     {"do": "invalidate", "id": NAME}
//   {"do": "post", "id": NAME, "content": {"title": ..., ...}}                       {"do": "look", "id": NAME}
//
// Each line of its output begins with the NAME.

#include <cstdio>

#include "platform/launch/ProgramEntry.h"
#include "platform/plinthos/RemoteAlertHandle.h"
#include "platform/plinthos/ScreenViewer.h"
#include "platform/queues/Program.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "platform/values/Json.h"
#include "platform/values/RecordFields.h"
#include "tools/cli/Terminal.h"

namespace {

void say(const std::string& name, const std::string& event, const Error& error = {}) {
    std::printf("%s %s%s\n", name.c_str(), event.c_str(), error ? (": " + error.text).c_str() : "");
    std::fflush(stdout);
}

struct Alert : PLSRemoteAlertHandleObserver {
    using Handle = std::shared_ptr<PLSRemoteAlertHandle>;

    void remoteAlertHandleDidActivate(const Handle&) override { say(name, "activated"); }
    void remoteAlertHandleDidDeactivate(const Handle&) override { say(name, "deactivated"); }
    void remoteAlertHandleDidInvalidateWithError(const Handle&, const Error& error) override {
        say(name, "invalidated", error);
    }

    std::string name;
    Handle handle;
};

class Requester : UserNotificationCenterDelegate {
public:
    Requester() { center_.delegate = this; }

    void readOn() {
        Terminal::current()->ask("", [this](const std::optional<std::string>& line) {
            if (!line) return Program::current().exit(0);
            run(*json::readDictionary(*line));
            readOn();
        });
    }

private:
    void run(const Dictionary& command) {
        const std::string what = command.get("do", ""), name = command.get("id", "");
        if (what == "raise") raise(name, command);
        if (what == "invalidate") alerts_.at(name)->handle->invalidate();
        if (what == "post")
            center_.addNotificationRequest(
                {name, recordFields::decode<NotificationContent>(command.get("content", Dictionary()))},
                [name](const Error& error) { say(name, "posted", error); });
        if (what == "look") {
            viewer_.changed = [name](const auto&) { say(name, "sees the screen"); };
            viewer_.lost = [name](const Error& error) { say(name, "is blind", error); };
            viewer_.act(1, {}, [name](const Error& error) { say(name, "tapped", error); });
            viewer_.start();
        }
    }

    void raise(const std::string& name, const Dictionary& command) {
        const auto alert = alerts_[name] = std::make_shared<Alert>();
        alert->name = name;
        alert->handle = PLSRemoteAlertHandle::newHandleWithDefinition(
            {command.get("service", ""), command.get("class", "")}, {command.get("userInfo", Dictionary())});
        alert->handle->addObserver(alert);
        alert->handle->activateWithContext();
    }

    void didReceiveResponse(const NotificationResponse& response) override {
        say(response.request.identifier, response.actionIdentifier);
    }

    std::map<std::string, std::shared_ptr<Alert>> alerts_;
    UserNotificationCenter center_{"com.example.poster", Program::current().mainQueue};
    ScreenViewer viewer_{Program::current().mainQueue};
};

}  // namespace

int main(int argc, char** argv) {
    runProgram(argc, argv, [] { Program::current().shared<Requester>()->readOn(); });
}
