/*
 * Imitates a conversion by waiting and then copying the source under a .jpg name, without ever
 * reporting progress. Ending the subscription before the delay is over cancels the copy, and with
 * it the call of done.
 */
#pragma once

#include "platform/conversion/MediaConverter.h"
#include "platform/queues/Program.h"

// Takes its time, and changes nothing but the name.
struct FakeConverter final : MediaConversionManager {
    explicit FakeConverter(Duration duration) : duration(duration) {}

    MediaCompatibility preflight(const MediaSource& source, const Capabilities& receiver) override {
        return source.isShownBy(receiver) ? MediaCompatibility::noConversionNeeded
                                          : MediaCompatibility::conversionNeeded;
    }
    Subscription enqueue(const MediaSource& source, const Capabilities&, const Path& folder,
                         std::function<void(double)>, std::function<void(const Result<Path>&)> done) override {
        const auto queue = Program::current().mainQueue;
        // Captures copies, since the caller's references may be gone when the delay ends.
        const Queue::Delayed due = queue->after(duration, [=] {
            const Path output = folder / source.file.filename().replace_extension(".jpg");
            std::error_code problem;
            // Without an overwrite option an existing output is an error, which done receives.
            copy_file(source.file, output, problem);
            done(problem ? Result<Path>(errnoError(problem.value())) : output);
        });
        return Subscription([queue, due] { queue->cancel(due); });
    }

    const Duration duration;
};
