/*
 * Answers two requests from other programs: to show the screen in a window and to draw it as a
 * picture. Both note what is wanted and call watchScreen, which starts the one viewer; each change
 * that it reports leads to serve, where the wishes are met. Input goes the other way, from the
 * window through post to the viewer. All state belongs to the main queue, and end takes it back to
 * that of a fresh program.
 */
#include "facelith/Facelith.h"

#include "facelith/Canvas.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/kondu/Listener.h"
#include "platform/log/Log.h"
#include "platform/plinthos/Names.h"
#include "platform/plinthos/Renderer.h"
#include "platform/plinthos/ScreenViewer.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"

namespace {

constexpr Log facelith_log{"facelith"};
constexpr Duration lingering = 3s;
constexpr double pictureScale = 2;

bool callerHolds(const char* entitlement) { return kondu::Connection::current()->peer().hasEntitlement(entitlement); }

// Lives on the main queue, which is Qt's thread, as long as the program.
class Facelith final : public Renderer, public std::enable_shared_from_this<Facelith> {
public:
    // The handler is set before the listener resumes, so that no connection comes in without it.
    // The timer is armed at once, for a program that gets no request at all.
    void published() {
        listener_->accepted = [this](const std::shared_ptr<kondu::Connection>& connection) {
            connection->exportObject<Renderer>(shared_from_this());
            connection->resume();
        };
        listener_->resume();
        idle_.arm(lingering);
    }

    void showWindow() override {
        if (!callerHolds(plinthos::homeEntitlement)) return;
        wantsWindow_ = true;
        watchScreen();
    }

    void drawPicture(kondu::Reply<Bytes, Error> reply) override {
        if (!callerHolds(plinthos::viewerEntitlement))
            return reply({}, makeError(plinthos::Failure::notEntitled, "This program may not see the screen"));
        waitingForPicture_.push_back(std::move(reply));
        watchScreen();
    }

private:
    // Cancelling the timer keeps end away while the first change is awaited. If the viewer has
    // started but has not reported yet, the wish just waits for that change.
    void watchScreen() {
        if (!busy_) busy_ = kondu::LauncherLine::current()->beginTransaction();
        idle_.cancel();
        if (knowsScreen_) return serve();
        if (viewer_) return;
        viewer_ = std::make_unique<ScreenViewer>(queue_);
        viewer_->changed = [this](const screen::ScreenChange& change) {
            knowsScreen_ = true;
            // A window that serve makes for this change starts from the whole screen and needs no
            // update.
            if (window_) window_->update(viewer_->screen(), change);
            serve();
        };
        viewer_->lost = [this](const Error& error) {
            facelith_log.notice("Lost the screen: %{public}@", error);
            for (const auto& reply : std::exchange(waitingForPicture_, {})) reply({}, error);
            // Put off, because end destroys the viewer and with it the function that is running
            // here.
            queue_->async([this] { end(); });
        };
        viewer_->start();
    }

    void serve() {
        for (const auto& reply : std::exchange(waitingForPicture_, {})) {
            auto picture = PictureCanvas().draw(viewer_->screen(), Look::ofThisDevice(), pictureScale);
            reply(picture ? std::move(picture->png) : Bytes(), picture.error());
        }
        // The wish for a window outlasts an empty screen, as the exchange is reached only when
        // there are layers.
        const bool isEmpty = viewer_->screen().layers.empty();
        if (!isEmpty && std::exchange(wantsWindow_, false)) openWindow();
        // A timer that runs is left alone, so changes without a window do not delay the end: armed
        // at 0 s, with changes at 1 s and 2 s, it still fires at 3 s.
        if (window_ && !isEmpty)
            idle_.cancel();
        else if (!idle_.armed())
            idle_.arm(lingering);
    }

    void openWindow() {
        if (!window_) makeWindow();
        if (const Error error = window_->open().error())
            facelith_log.error("Cannot open the window: %{public}@", error);
    }

    void makeWindow() {
        const WindowInput input{
            .acted = [this](auto layer, auto action) { post([=, this] { viewer_->act(layer, action); }); },
            .pressedHome = [this] { post([this] { viewer_->pressHomeButton(); }); },
            .touched = [this] { post([this] { viewer_->touch(); }); },
            .closed = [this] { post([this] { viewer_->closeWindow(); }); },
        };
        window_ = std::make_unique<WindowCanvas>(viewer_->screen(), Look::ofThisDevice(), input);
        for (const FactInfo* fact : Look::facts())
            lookFacts_.push_back(Facts().observe(*fact, queue_, [this] { window_->setLook(Look::ofThisDevice()); }));
    }

    // Qt's events come on this thread, but not as tasks of the queue.
    void post(Task input) {
        // end may run before this task does, so the viewer is checked inside it.
        queue_->async([this, input = std::move(input)] {
            if (viewer_) input();
        });
    }

    // A request that is on its way still finds the program as new.
    void end() {
        // These go first, since their callbacks use the window.
        lookFacts_.clear();
        window_ = nullptr;
        viewer_ = nullptr;
        knowsScreen_ = wantsWindow_ = false;
        busy_.cancel();
        kondu::LauncherLine::current()->endWhenIdle();
    }

    // Stays the first member: the listener and the timer are built with it, in the order of
    // declaration.
    const std::shared_ptr<Queue> queue_ = Program::current().mainQueue;
    const std::shared_ptr<kondu::Listener> listener_ = kondu::Listener::named(Renderer::service, queue_);
    std::unique_ptr<ScreenViewer> viewer_;
    bool knowsScreen_ = false, wantsWindow_ = false;
    std::vector<kondu::Reply<Bytes, Error>> waitingForPicture_;
    std::unique_ptr<WindowCanvas> window_;
    std::vector<Subscription> lookFacts_;
    Subscription busy_;
    Timer idle_{queue_, [this] { end(); }};
};

}  // namespace

void startFacelith() { Program::current().shared<Facelith>(); }
