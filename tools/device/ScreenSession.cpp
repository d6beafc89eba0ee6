#include "tools/device/ScreenSession.h"

#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Timer.h"
#include "tools/cli/News.h"

namespace {
constexpr std::string_view homeProcess = "the home process";
}

Result<void> waitForAnswer(Queue& queue, std::string_view whom, const std::function<void(kondu::Reply<Error>)>& start) {
    const auto answer = std::make_shared<Error>();
    const Semaphore answered;
    queue.sync([&] {
        start([answer, answered](Error error) {
            *answer = std::move(error);
            answered.signal();
        });
    });
    TRY(awaitAnswer(answered, whom));
    return *answer;
}

ScreenSession::ScreenSession() : queue_(Program::current().makeQueue("screen")) {
    queue_->sync([this] { viewer_.emplace(queue_); });
}

ScreenSession::~ScreenSession() {
    queue_->sync([this] { viewer_.reset(); });
}

Result<screen::Screen> ScreenSession::look(std::function<bool(const screen::Screen&)> wanted, Duration limit) {
    const auto seen = std::make_shared<screen::Screen>();
    TRY(perform([&](ScreenViewer& viewer, kondu::Reply<Error> done) {
        const auto finish = [&viewer, seen, done] {
            *seen = viewer.screen();
            viewer.changed = nullptr;
            done({});
        };
        viewer.lost = done;
        viewer.changed = [&viewer, wanted, finish, limit,
                          timer = std::make_shared<Timer>(queue_, finish)](const auto&) {
            if (!wanted || wanted(viewer.screen())) return finish();
            if (!timer->armed()) timer->arm(limit);
        };
        viewer.start();
    }));
    return *seen;
}

Result<void> ScreenSession::act(const screen::Gesture& gesture) {
    return perform([&](ScreenViewer& viewer, auto done) { viewer.act(gesture.layer, gesture.action, done); });
}

Result<void> ScreenSession::perform(const std::function<void(ScreenViewer&, kondu::Reply<Error>)>& request) {
    TRY(plinthos::checkHomeScreen());
    return plinthos::explainLoss(waitForAnswer(*queue_, homeProcess, [&](kondu::Reply<Error> done) {
                                     request(*viewer_, std::move(done));
                                 }).error());
}
