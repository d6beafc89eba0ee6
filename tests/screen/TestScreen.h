#pragma once

#include "platform/plinthos/Gestures.h"
#include "platform/plinthos/RemoteAlertHandle.h"
#include "platform/plinthos/ScreenViewer.h"
#include "platform/testing/TestWorld.h"

// One remote alert as its requester hears it: "activated", "deactivated", "invalidated" or "invalidated with an error".
struct TestAlert : PLSRemoteAlertHandleObserver {
    std::shared_ptr<PLSRemoteAlertHandle> handle;
    std::vector<std::string> events;
    Error error;

    bool hasEnded() const { return !events.empty() && events.back().starts_with("invalidated"); }

private:
    void remoteAlertHandleDidActivate(const std::shared_ptr<PLSRemoteAlertHandle>&) override;
    void remoteAlertHandleDidDeactivate(const std::shared_ptr<PLSRemoteAlertHandle>&) override;
    void remoteAlertHandleDidInvalidateWithError(const std::shared_ptr<PLSRemoteAlertHandle>&,
                                                 const Error& error) override;
};

// Gives a device of a TestWorld the real home process, and plays its user and a program that raises cards:
//
//     TestScreen screen(phone);
//     phone.install(builtManifest("com.velmar.Cardstage"), startCardstage);
//     const auto alert = screen.raise({"com.velmar.Cardstage", "PINPairMainController"}, {{"name", "Box"}});
//     ASSERT_TRUE(screen.tap("pairButton"));
//     EXPECT_EQ(screen.topPage(), "Code");
//
// Used from the test's body. Each call lets the world settle, but no time pass. Looking starts the home process.
class TestScreen {
public:
    enum class Display { no, yes };  // yes: the home process asks the renderer for a window
    explicit TestScreen(TestDevice& device, Display display = Display::no);

    std::shared_ptr<TestAlert> raise(PLSRemoteAlertDefinition definition, Dictionary userInfo = {});
    std::shared_ptr<TestAlert> raise(TestProgram& requester, PLSRemoteAlertDefinition definition,
                                     PLSRemoteAlertConfigurationContext context);
    TestProgram& addRequester(std::string identifier);  // entitled to alerts and notifications
    TestProgram& requester();                           // the same one at each call

    screen::Screen look();
    std::string text();  // as `device ui look` prints it
    bool shows(std::string_view textOrPage);
    std::string topPage();  // its identifier, of an opened notification the extension's; empty: there is none
    // The uppermost that is not hidden; without one, an element of no kind.
    screen::Element element(std::string_view outlet);

    // For scripts/contact-sheet. A page of a pagebook is saved by itself when it is first seen; this saves the screen
    // as a further state of its top page.
    void savePage(std::string_view state);

    Result<void> tap(std::string_view textOrOutlet);
    Result<void> tapBeside();
    Result<void> type(std::string text);
    Result<void> pressBackspace();
    Result<void> pressReturn();
    Result<void> scan(std::string code);
    Result<void> drag(double points);  // and holds on
    Result<void> drop(double pointsPerSecond = 0);
    Result<void> act(const Result<screen::Gesture>& gesture);
    Result<void> pressHomeButton();

    // Any other request of a viewer: `perform([](auto& home, auto done) { home.openNotification(1, done); })`. One
    // that is not answered without time passing is POSIX 36.
    Result<void> perform(const std::function<void(plinthos::ViewerRequests&, kondu::Reply<Error>)>& request);
    std::vector<Dictionary> alerts();
    std::vector<Dictionary> notifications();

    TestDevice& device;
    TestProgram& home;

private:
    ScreenViewer* viewer();  // null: the home process cannot start
    std::vector<Dictionary> list(void (plinthos::ViewerRequests::*question)(plinthos::ViewerRequests::Listed));

    TestProgram* user_ = nullptr;
    TestProgram* requester_ = nullptr;
    std::unique_ptr<ScreenViewer>* viewer_ = nullptr;  // kept by the user's program; empty once it is lost
};
