#pragma once

#include "platform/plinthos/Gestures.h"
#include "platform/plinthos/ScreenViewer.h"

// A viewer for one command, which waits for each answer. Used from the main queue; the viewer has a queue of its own.
class ScreenSession {
public:
    ScreenSession();
    ~ScreenSession();

    // The screen as soon as it is as wanted, or as it is when the time is up.
    Result<screen::Screen> look(std::function<bool(const screen::Screen&)> wanted = {}, Duration limit = 0s);

    Result<void> act(const screen::Gesture& gesture);
    Result<void> perform(const std::function<void(ScreenViewer&, kondu::Reply<Error>)>& request);
    template <class T>
    Result<T> ask(void (plinthos::ViewerRequests::*question)(kondu::Reply<T, Error>)) {
        const auto answer = std::make_shared<T>();
        TRY(perform([&](ScreenViewer& viewer, kondu::Reply<Error> done) {
            (viewer.requests().*question)([answer, done](T value, const Error& error) {
                *answer = std::move(value);
                done(error);
            });
        }));
        return *answer;
    }

private:
    const std::shared_ptr<Queue> queue_;
    std::optional<ScreenViewer> viewer_;
};

// Starts something on the queue, and waits for its answer as awaitAnswer().
Result<void> waitForAnswer(Queue& queue, std::string_view whom, const std::function<void(kondu::Reply<Error>)>& start);
