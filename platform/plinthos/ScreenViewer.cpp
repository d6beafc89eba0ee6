/*
 * Joins one viewer to the home process over a single connection: requests go out through
 * requests_, and changes come back through screenChanged, which updates the local copy. A failed
 * watch, an interruption and an invalidation all end in lose.
 */
#include "platform/plinthos/ScreenViewer.h"

#include "platform/plinthos/HomeProcess.h"

ScreenViewer::ScreenViewer(std::shared_ptr<Queue> queue)
    : connection_(plinthos::connectOnce(plinthos::ViewerRequests::service, std::move(queue))),
      requests_(connection_->remote<plinthos::ViewerRequests>()) {
    // Exported without ownership, so the destructor has to invalidate the connection.
    connection_->exportObject<plinthos::ScreenObserver>(plinthos::unowned<ScreenObserver>(*this));
    connection_->interrupted = connection_->invalidated =
        lifetime_.guard([this] { lose(kondu::makeError(kondu::Failure::interrupted)); });
}

ScreenViewer::~ScreenViewer() { connection_->invalidate(); }

void ScreenViewer::start() {
    requests_->watch(lifetime_.guard([this](const Error& error) {
        if (error) lose(error);
    }));
}

void ScreenViewer::act(screen::LayerNumber layer, screen::Action action, Done done) {
    requests_->act(layer, std::move(action), replyFor(std::move(done)));
}

void ScreenViewer::pressHomeButton(Done done) { requests_->pressHomeButton(replyFor(std::move(done))); }

void ScreenViewer::touch(Done done) { requests_->touch(replyFor(std::move(done))); }

void ScreenViewer::closeWindow(Done done) { requests_->closeWindow(replyFor(std::move(done))); }

void ScreenViewer::screenChanged(screen::ScreenChange change) {
    screen_.apply(change);
    // Calls a copy, so that the handler may replace `changed` while it runs.
    if (const auto handler = changed) handler(change);
}

// Several failures can lead here, but `lost` is emptied before it is called and so runs at most
// once.
void ScreenViewer::lose(const Error& error) {
    connection_->invalidate();
    if (const auto handler = std::exchange(lost, nullptr)) handler(plinthos::explainLoss(error));
}

kondu::Reply<Error> ScreenViewer::replyFor(Done done) {
    // An empty `done` must not be wrapped, or the reply would call an empty function.
    if (!done) return {};
    return lifetime_.guard([done = std::move(done)](const Error& error) { done(plinthos::explainLoss(error)); });
}
