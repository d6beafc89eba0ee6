/*
 * Shows one plain page as a remote alert card, a notification extension, a pill or an app window,
 * and logs what happens to it. PlainContent holds the common path: appear() sends the whole page
 * to its stage, and handle() answers later actions with one changed property, a log line or
 * done(). The card and the extension use one object both as that stage and as the way to close
 * themselves. Flags in the card's configuration choose its behaviour, so they must arrive before
 * it appears.
 */
#include "tests/specimen/PlainContents.h"

#include "platform/log/Log.h"
#include "platform/values/Text.h"

namespace {

using namespace screen;

constexpr Log specimen_log{"specimen"};

// The page and the later changes refer to elements by these numbers, so no two may share one.
enum PlainElement : ElementId {
    pageID = 1,
    contentID,
    titleID,
    countID,
    fieldID,
    pickerID,
    buttonsID,
    countButtonID,
    doneButtonID,
    hiddenButtonID,
    disabledButtonID
};

Element plainPage(const char* style, const std::string& title) {
    // The flag is the name of a property set to true; an ordinary button gets "plain" in that
    // place. The text Count gives the name countButton.
    const auto button = [](ElementId id, const char* text, const char* flag = "plain") {
        return Element{id, kinds::button, {lowerAscii(text) + "Button"}, {{keys::text, text}, {flag, true}}};
    };
    return {pageID,
            kinds::page,
            {},
            {{keys::identifier, "Plain"}, {keys::style, style}},
            {{contentID,
              kinds::content,
              {},
              {},
              {{titleID, kinds::title, {}, {{keys::text, title}}},
               {countID, kinds::text, {}, {{keys::text, "Counted 0"}}},
               {fieldID, kinds::field, {"field"}, {{keys::secure, true}, {keys::focused, true}}},
               {pickerID, kinds::picker, {}, {{keys::rows, Array{"Red", "Green"}}, {keys::selected, 0}}}}},
             {buttonsID,
              kinds::buttons,
              {},
              {},
              {button(countButtonID, "Count"), button(doneButtonID, "Done"),
               button(hiddenButtonID, "Hidden", keys::hidden), button(disabledButtonID, "Disabled", keys::disabled)}}}};
}

// Base is the interface that the host knows. It has to offer appear, disappear, handle and a
// virtual destructor for the overrides here to compile.
template <class Base>
class PlainContent : public Base {
public:
    PlainContent(std::string name, const char* style, std::shared_ptr<Stage> stage)
        : name_(std::move(name)), style_(style), stage_(std::move(stage)) {}
    ~PlainContent() override { note("freed"); }

    void appear() override {
        note("appeared");
        stage_->show({{plainPage(style_, "This is " + name_)}});
    }
    void disappear() override { note("disappeared"); }

    void handle(const Action& action) override {
        switch (action.kind) {
            case Action::Kind::tap:
                // done() is empty unless a subclass overrides it. A tap on any other element
                // counts, and the first gives "Counted 1".
                if (action.element == doneButtonID) return done();
                return set(countID, keys::text, formatText("Counted %d", ++count_));
            case Action::Kind::choose: return set(pickerID, keys::selected, static_cast<int>(action.number));
            case Action::Kind::type: return set(fieldID, keys::text, typed_ += action.text);
            // "abc" becomes "ab". On empty text size() - 1 wraps to the largest value, and substr
            // from 0 still gives an empty string.
            case Action::Kind::backspace: return set(fieldID, keys::text, typed_ = typed_.substr(0, typed_.size() - 1));
            case Action::Kind::submit: return set(countID, keys::text, "Submitted " + typed_);
            case Action::Kind::tapBeside: return note("tap beside");
            case Action::Kind::drag: return note(formatText("dragged %.0f", action.number));
            case Action::Kind::drop: return note("dropped");
            default: return;
        }
    }

protected:
    virtual void done() {}
    // name_ is read at each call, so a card's lines carry its new name once it is configured.
    void note(const std::string& event) const { specimen_log.notice("%{public}s: %{public}s", name_, event); }
    void set(ElementId element, const char* property, Value value) {
        stage_->show({.changes = {{element, property, std::move(value)}}});
    }

    std::string name_;

private:
    const char* const style_;
    const std::shared_ptr<Stage> stage_;
    int count_ = 0;
    std::string typed_;
};

class PlainCard final : public PlainContent<RemoteAlertContent> {
public:
    // The base is initialised first and takes a copy; moving proxy into it would leave proxy_
    // null.
    explicit PlainCard(std::shared_ptr<RemoteAlertProxy> proxy)
        : PlainContent("card", styles::card, proxy), proxy_(std::move(proxy)) {}

    void configureWithContext(const PLSRemoteAlertConfigurationContext& context, Task completion) override {
        // Kept for _willAppearInRemoteViewController() and appear(), where an absent flag counts
        // as false.
        flags_ = context.userInfo;
        name_ = flags_.get("name", name_);
        note(context.konduEndpoint ? formatText("configured with endpoint %d", context.konduEndpoint->token)
                                   : "configured");
        // With silent set the completion is dropped, and the caller gets no answer.
        if (!flags_.get("silent", false)) completion();
    }

    void _willAppearInRemoteViewController() override {
        note("will appear");
        // Absent flags are sent as false or 0 and not skipped, so the proxy is told all four
        // settings each time.
        proxy_->setAllowsAlertStacking(flags_.get("stacking", false));
        proxy_->setAllowsBanners(flags_.get("banners", false));
        proxy_->setDesiredHardwareButtonEvents(flags_.get("homeButton", false) ? 16 : 0);
        proxy_->setIdleTimerDisabled(flags_.get("awake", false), "specimen");
    }

    void appear() override {
        PlainContent::appear();
        // Comes after the base has sent the page, so the failure follows a normal appearance.
        if (flags_.get("broken", false)) proxy_->fail(posixError(posix::badMessage, "the page is broken"));
        // One character over the limit, sent as a change to a page that was itself within it.
        if (flags_.get("huge", false)) set(countID, keys::text, std::string(textSizeMax + 1, 'x'));
    }

    void disappear() override {
        // Uses the same reason string as when it was set, and is sent whether or not awake was.
        proxy_->setIdleTimerDisabled(false, "specimen");
        proxy_->dismiss();
        PlainContent::disappear();
    }

    // Which button it was does not matter: any call closes the card.
    void handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>&) override { done(); }

private:
    void done() override { proxy_->dismiss(); }

    const std::shared_ptr<RemoteAlertProxy> proxy_;
    Dictionary flags_;
};

class PlainExtension final : public PlainContent<NotificationContentExtension> {
public:
    explicit PlainExtension(std::shared_ptr<NotificationExtensionContext> context)
        : PlainContent("extension", "plain", context), context_(std::move(context)) {}

    void didReceiveNotification(const NotificationRequest& notification) override {
        note("received " + notification.content.body);
        context_->setPreferredContentHeight(320);
        context_->setNotificationActions(
            {{"stay", "Stay"}, {"dismiss", "Dismiss"}, {"forward", "Forward"}, {"secret", "Secret", true}});
    }

    void didReceiveNotificationResponse(const NotificationResponse& response, Completion completion) override {
        using enum NotificationResponseOption;
        const std::string& action = response.actionIdentifier;
        note("response " + action);
        // Whatever is not stay or dismiss is forwarded, so forward and secret both end as
        // dismissAndForward.
        completion(action == "stay" ? stay : action == "dismiss" ? dismiss : dismissAndForward);
    }

private:
    void done() override { context_->dismissNotificationContentExtension(); }

    const std::shared_ptr<NotificationExtensionContext> context_;
};

class PlainApp final : public ApplicationDelegate {
    static void note(const std::string& event) { specimen_log.notice("app: %{public}s", event); }

    void applicationWillFinishLaunching() override {
        note(Application::current().applicationState() == ApplicationState::background ? "launches in the background"
                                                                                       : "launches");
    }
    void applicationDidFinishLaunching() override {
        // The content is made when this function is called with a stage, not here.
        Application::current().setWindow(
            [](auto stage) { return std::make_shared<PlainContent<Content>>("app window", styles::full, stage); });
    }
    void applicationWillEnterForeground() override { note("foreground"); }
    void applicationDidBecomeActive() override { note("active"); }
    void applicationWillResignActive() override { note("inactive"); }
    void applicationDidEnterBackground() override { note("background"); }
    void applicationWillTerminate() override { note("terminates"); }
    bool applicationOpenURL(const std::string& url) override {
        // Noted before the decision, so the refused address is in the log too.
        note("opens " + url);
        return url != "specimen://refused";
    }
};

}  // namespace

std::shared_ptr<RemoteAlertContent> makePlainCard(std::shared_ptr<RemoteAlertProxy> proxy) {
    return std::make_shared<PlainCard>(std::move(proxy));
}

std::shared_ptr<NotificationContentExtension> makePlainExtension(
    std::shared_ptr<NotificationExtensionContext> context) {
    return std::make_shared<PlainExtension>(std::move(context));
}

std::shared_ptr<Content> makePlainPill(std::shared_ptr<Stage> stage) {
    // Without a subclass done() stays empty, so the Done button does not close the pill.
    return std::make_shared<PlainContent<Content>>("pill", styles::pill, std::move(stage));
}

std::shared_ptr<ApplicationDelegate> makePlainApp() { return std::make_shared<PlainApp>(); }
