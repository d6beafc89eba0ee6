#include "messaging/Textery/Textery.h"

#include "platform/chatter/ChatNews.h"
#include "platform/chatterbase/IMDaemonConnection.h"
#include "platform/chatterbase/Names.h"
#include "platform/log/Log.h"
#include "platform/plinthos/Application.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"
#include "platform/usernotes/UserNotificationCenter.h"
#include "platform/values/Text.h"

namespace {

constexpr Log textery_log{"Textery"};
constexpr Duration quietLimit = 10s;

// Whoever answers in a group writes to all its members.
std::string groupText(const IMDChat& chat) {
    if (!chat.isGroup() || !chat.displayName.empty()) return withoutControlCharacters(chat.displayName);
    return withoutControlCharacters("with " + join(chat.participants, ", "));
}

// The messages app as the daemon launches it, in the background: it shows a notification for each message that comes
// in, unless its chat is silenced, and ends when none has for a while. Lives on the main queue.
class Textery final : public ApplicationDelegate {
public:
    void applicationDidFinishLaunching() override {
        // Somebody may open it on the screen, but no text is for him before the first unlock.
        if (!Facts().wasUnlockedSinceBoot()) return quiet_.arm(0s);
        daemon_.registered = [this](const Dictionary&) {
            daemon_.send("requestPendingMessages", {}, [this](const kondu::Answer&) { quiet_.arm(quietLimit); });
        };
        daemon_.heard = [this](const std::string& name, const Array& arguments) {
            if (const auto news = ChatNews::from(name, arguments); news && news->kind == ChatNews::Kind::received)
                for (const IMItem& item : news->items) notify(item, news->chat);
        };
        daemon_.failed = [](const Error& error) {
            textery_log.error("The messaging daemon cannot be reached: %{public}@", error);
            Program::current().exit(EXIT_FAILURE);
        };
        daemon_.connect();
    }

    void applicationWillTerminate() override { Program::current().exit(0); }

private:
    void notify(const IMItem& item, const IMDChat& chat) {
        if (!item.isMessage() || item.isFromMe() || item.isTypingIndicator()) return;
        if (chat.isSilencedAt(Program::current().engine.wallTime())) return;
        quiet_.arm(quietLimit);
        NotificationContent content{.title = withoutControlCharacters(item.handle),
                                    .subtitle = groupText(chat),
                                    .body = item.text.empty() && !item.fileTransferGUIDs.empty()
                                                ? "(attachment)"
                                                : withoutControlCharacters(item.text),
                                    .userInfo = {{"chat", chat.guid}}};
        center_.addNotificationRequest({item.guid, std::move(content)}, [this](const Error& error) {
            if (error) textery_log.error("A notification was not shown: %{public}@", error);
            quiet_.arm(quietLimit);
        });
    }

    Timer quiet_{Program::current().mainQueue, [] { Program::current().exit(0); }};
    UserNotificationCenter center_{kCHBTextAppBundleIdentifier, Program::current().mainQueue};
    IMDaemonConnection daemon_{kCHBTextAppBundleIdentifier,
                               {.capabilities = kCHBListenerCapChats | kCHBListenerCapOnDemandChatRegistry,
                                .bundleID = kCHBTextAppBundleIdentifier}};
};

}  // namespace

void startTextery() { Application::run("com.velmar.Textery.app", std::make_shared<Textery>()); }
