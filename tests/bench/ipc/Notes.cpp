// bench-notes observe|post: notifications in lots; the next lot goes out when every observer has counted the last.
#include "platform/launch/ProgramEntry.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "tests/bench/ipc/Bench.h"

namespace {

struct Party {
    void observe() {
        observing = center->observe("load", [this](const DistributedNotification& notification) {
            CHECK(notification.userInfo.find<Bytes>("payload")->size() == payloadSize);
            // Each observer counts for itself and answers once a lot, not once a notification.
            if (++heard % lotSize == 0) center->post("counted");
        });
        sayReady();
    }

    void post() {
        // Observes before the first lot goes out, so that no answer is missed.
        observing = center->observe("counted", [this](const DistributedNotification&) {
            // With 3 observers and 2 lots, answers 3 and 6 complete a lot: at 3 the second lot
            // goes out, at 6 the time is printed.
            if (++heard % observerCount != 0) return;
            if (heard < observerCount * lotCount) return postLot();
            stopwatch.printSecondsForEach(lotCount * lotSize);
            Program::current().exit(EXIT_SUCCESS);
        });
        stopwatch.restart();
        postLot();
    }

    void postLot() {
        // Waits for no observer; the pace comes from their answers.
        for (int i = 0; i < lotSize; ++i) CHECK(!center->post("load", {}, Dictionary{{"payload", Bytes(payloadSize)}}));
    }

    const std::shared_ptr<DistributedCenter> center = DistributedCenter::current();
    Subscription observing;
    Stopwatch stopwatch;
    // Loads in an observer, but the observers' answers in the poster.
    int heard = 0;
};

}  // namespace

int main(int argc, char** argv) {
    runProgram(argc, argv, [](const Arguments& arguments) {
        const auto party = Program::current().shared<Party>();
        arguments.at(0) == "observe" ? party->observe() : party->post();
    });
}
