#include "tests/screen/TestScreen.h"

#include <algorithm>

#include "platform/plinthos/Names.h"
#include "platform/plinthos/ScreenText.h"
#include "platform/values/PropertyList.h"
#include "platform/values/RecordFields.h"
#include "plinthos/Plinthos.h"

using Kind = screen::Action::Kind;

namespace {

bool awaitsFilm(const screen::Element& page) {
    return std::ranges::any_of(page.visible(), [](const screen::Element* element) {
        return element->kind == "film" && !element->properties.contains("film");
    });
}

void saveTopPage(const screen::Screen& screen, std::string_view state) {
    const char* sheets = std::getenv("SAVE_PAGES");
    if (!sheets) return;
    for (const screen::Layer* layer : screen.reachable()) {
        const Dictionary& page = layer->scene.top()->properties;
        const bool isPieceOfNotification = layer->info.kind == screen::LayerKind::expanded;
        if ((state.empty() || isPieceOfNotification) && !page.contains(screen::keys::pagebook)) continue;
        if (state.empty() && awaitsFilm(*layer->scene.top())) return;  // it is saved at a later look
        const Path folder = Path(sheets) / page.get(screen::keys::pagebook, "System");
        const std::string name =
            page.get(screen::keys::identifier, "") + (state.empty() ? "" : ",") + std::string(state);
        if (exists(folder / (name + ".plist"))) return;
        *makeFolders(folder);
        return *replaceFile(folder / (name + ".plist"), *plist::write(recordFields::encode(screen)));
    }
}

}  // namespace

void TestAlert::remoteAlertHandleDidActivate(const std::shared_ptr<PLSRemoteAlertHandle>&) {
    events.push_back("activated");
}

void TestAlert::remoteAlertHandleDidDeactivate(const std::shared_ptr<PLSRemoteAlertHandle>&) {
    events.push_back("deactivated");
}

void TestAlert::remoteAlertHandleDidInvalidateWithError(const std::shared_ptr<PLSRemoteAlertHandle>&,
                                                        const Error& cause) {
    error = cause;
    events.push_back(cause ? "invalidated with an error" : "invalidated");
}

TestScreen::TestScreen(TestDevice& device, Display display)
    : device(device), home(device.install(builtManifest(plinthos::identifier), [display] {
          startPlinthos({.hasDisplay = display == Display::yes});
      })) {}

std::shared_ptr<TestAlert> TestScreen::raise(PLSRemoteAlertDefinition definition, Dictionary userInfo) {
    return raise(requester(), std::move(definition), {std::move(userInfo)});
}

std::shared_ptr<TestAlert> TestScreen::raise(TestProgram& requester, PLSRemoteAlertDefinition definition,
                                             PLSRemoteAlertConfigurationContext context) {
    const auto alert = std::make_shared<TestAlert>();
    requester.run([&] {
        alert->handle = PLSRemoteAlertHandle::newHandleWithDefinition(definition, context);
        if (!alert->handle) return;
        alert->handle->addObserver(alert);
        alert->handle->activateWithContext();
    });
    // The handle goes with its program, whoever keeps the alert.
    requester.keep(Subscription([alert] { alert->handle.reset(); }));
    device.world.settle();
    return alert;
}

TestProgram& TestScreen::addRequester(std::string identifier) {
    return device.client(
        {.identifier = std::move(identifier),
         .entitlements = {{plinthos::alertsEntitlement, true}, {plinthos::notificationsEntitlement, true}}});
}

TestProgram& TestScreen::requester() {
    if (!requester_) requester_ = &addRequester("com.example.requester");
    return *requester_;
}

ScreenViewer* TestScreen::viewer() {
    device.world.settle();
    if (!user_)
        user_ =
            &device.client({.identifier = "com.example.user", .entitlements = {{plinthos::viewerEntitlement, true}}});
    if (!user_->running()) viewer_ = nullptr;
    if (!viewer_) viewer_ = &user_->keep(std::unique_ptr<ScreenViewer>());
    if (!*viewer_) {
        if (!home.running()) home.start();
        user_->run([this] {
            *viewer_ = std::make_unique<ScreenViewer>(Program::current().mainQueue);
            (*viewer_)->lost = [kept = viewer_](const Error&) { kept->reset(); };
            (*viewer_)->changed = [viewer = viewer_->get()](const auto&) { saveTopPage(viewer->screen(), ""); };
            (*viewer_)->start();
        });
        device.world.settle();
    }
    return viewer_->get();
}

void TestScreen::savePage(std::string_view state) { saveTopPage(look(), state); }

screen::Screen TestScreen::look() {
    const ScreenViewer* present = viewer();
    return present ? present->screen() : screen::Screen();
}

std::string TestScreen::text() {
    std::string text;
    for (const std::string& line : linesOf(look())) text += line + "\n";
    return text;
}

bool TestScreen::shows(std::string_view textOrPage) { return screen::shows(look(), textOrPage); }

std::string TestScreen::topPage() {
    for (const Value& page : pagesOf(look()))
        if (std::string name = page.as<Dictionary>()->get("page", ""); name != "NotificationHead") return name;
    return "";
}

screen::Element TestScreen::element(std::string_view outlet) {
    screen::Element found;
    for (const screen::Screen shown = look(); const screen::Layer& layer : shown.layers)
        for (const screen::Element& page : layer.scene.pages)
            for (const screen::Element* element : page.visible())
                if (std::ranges::count(element->outlets, outlet)) found = *element;
    return found;
}

Result<void> TestScreen::tap(std::string_view textOrOutlet) { return act(tapOn(look(), textOrOutlet)); }
Result<void> TestScreen::tapBeside() { return act(onTopPage(look(), Kind::tapBeside)); }
Result<void> TestScreen::type(std::string text) { return act(inFocusedField(look(), Kind::type, std::move(text))); }
Result<void> TestScreen::pressBackspace() { return act(inFocusedField(look(), Kind::backspace)); }
Result<void> TestScreen::pressReturn() { return act(inFocusedField(look(), Kind::submit)); }
Result<void> TestScreen::scan(std::string code) { return act(showToScanner(look(), std::move(code))); }
Result<void> TestScreen::drag(double points) { return act(onTopPage(look(), Kind::drag, points)); }
Result<void> TestScreen::drop(double pointsPerSecond) { return act(onTopPage(look(), Kind::drop, pointsPerSecond)); }
Result<void> TestScreen::pressHomeButton() { return perform(&plinthos::ViewerRequests::pressHomeButton); }

Result<void> TestScreen::act(const Result<screen::Gesture>& gesture) {
    if (!gesture) return gesture.error();
    return perform([&](auto& requests, auto done) { requests.act(gesture->layer, gesture->action, done); });
}

Result<void> TestScreen::perform(const std::function<void(plinthos::ViewerRequests&, kondu::Reply<Error>)>& request) {
    const auto answer = std::make_shared<Error>(posixError(posix::inProgress));
    ScreenViewer* present = viewer();
    if (!present) return posixError(posix::connectionRefused);
    user_->run([&] { request(present->requests(), [answer](Error error) { *answer = std::move(error); }); });
    device.world.settle();
    return *answer;
}

std::vector<Dictionary> TestScreen::alerts() { return list(&plinthos::ViewerRequests::alerts); }
std::vector<Dictionary> TestScreen::notifications() { return list(&plinthos::ViewerRequests::notifications); }

std::vector<Dictionary> TestScreen::list(void (plinthos::ViewerRequests::*question)(plinthos::ViewerRequests::Listed)) {
    const auto listed = std::make_shared<std::vector<Dictionary>>();  // the answer may come late
    (void)perform([&](auto& requests, auto done) {
        (requests.*question)([listed, done](std::vector<Dictionary> all, const Error& error) {
            *listed = std::move(all);
            done(error);
        });
    });
    return *listed;
}
