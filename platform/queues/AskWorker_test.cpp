/*
 * Checks that askWorker answers on the asking queue and that an ended subscription silences both
 * the work and the answer. The first test runs on virtual time; the second takes real threads,
 * since its work must halt midway while the asker cancels.
 */
#include "platform/queues/AskWorker.h"

#include <gtest/gtest.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/queues/VirtualEngine.h"

namespace {

TEST(AskWorker, AnswersAtHomeAndDropsWhatNobodyWaitsFor) {
    VirtualEngine engine;
    Device device(engine, {});
    Program program(device, "test");
    const auto worker = program.makeQueue("worker");
    std::string heard;
    std::weak_ptr<std::string> dropped;
    Subscription kept;
    program.mainQueue->async([&] {
        const auto answered = [&](const std::string& answer) {
            heard += answer + (program.mainQueue->isCurrent() ? " at home" : " elsewhere");
        };
        const auto text = std::make_shared<std::string>("dropped");
        dropped = text;
        kept = askWorker(
            *worker, [text] { return *text; }, answered);
        // Assigning over `kept` ends the first question, to which the worker has only weak
        // pointers. Its `text` then loses the last owner when this task returns.
        kept = askWorker(
            *worker, [&] { return std::string(worker->isCurrent() ? "done" : "done here"); }, answered);
    });
    engine.runUntilIdle();
    EXPECT_EQ(heard, "done at home");
    EXPECT_TRUE(dropped.expired());
}

// Keeps the worker, which has posted its answer, until that has had its turn at home.
struct LateRemains {
    // Runs on the worker for the copy left in its task. The question is still locked there, so the
    // answer has its turn while the work is alive.
    ~LateRemains() {
        if (!home->isCurrent()) home->sync([] {});
    }
    std::shared_ptr<Queue> home;
};

TEST(AskWorker, CallsNobodyWhoHasGoneWhileTheWorkWasDone) {
    ThreadEngine engine(2);
    Device device(engine, {});
    Program program(device, "test");
    const auto worker = program.makeQueue("worker");
    const Semaphore begun(engine), mayEnd(engine);
    bool called = false;
    program.mainQueue->sync([&] {
        const auto work = [&] {
            begun.signal();
            mayEnd.wait();
            return LateRemains{program.mainQueue};
        };
        Subscription asked = askWorker(*worker, work, [&](const LateRemains&) { called = true; });
        begun.wait();
        // The work is under way and can no longer be stopped. Cancelling frees the asker, so the
        // answer will find its weak pointer empty.
        asked.cancel();
        mayEnd.signal();
    });
    // Returns after the work's task, and thereby after the answer's turn, so `called` is final.
    worker->sync([] {});
    EXPECT_FALSE(called);
}

}  // namespace
