#include "platform/glimvar/NextStep.h"

#include <gtest/gtest.h>

namespace glimvar {

namespace {

using enum Step::Kind;
using Poll = Circumstances::Poll;

constexpr Date now{1000}, soon{1060}, tomorrow{1000 + Date::secondsPerDay}, later{1000 + 3 * Date::secondsPerDay};

TEST(NextStep, IsWhatComesFirstOrTheTimeUntilThen) {
    struct Case {
        const char* name;
        Circumstances at;
        Step next;
    };
    const Case cases[] = {
        {"nothing to do", {}, {rest}},
        {"nothing to do, after a failure", {.mayWork = false, .retryAt = soon}, {rest}},

        {"changes first", {.poll = Poll::first, .deedDueAt = now, .hasDownload = true, .mayDownload = true}, {poll}},
        {"a deed first",
         {.poll = Poll::afterDeeds, .deedDueAt = now, .hasDownload = true, .mayDownload = true},
         {deed}},
        {"an urgent deed", {.poll = Poll::afterDeeds, .hasUnqueuedDeed = true}, {deed}},
        {"all deeds are done", {.poll = Poll::afterDeeds, .hasDownload = true, .mayDownload = true}, {poll}},
        {"the others wait", {.poll = Poll::afterDeeds, .deedDueAt = soon}, {poll}},
        {"only a file", {.deedDueAt = soon, .hasDownload = true, .mayDownload = true}, {download}},

        {"a deed waits", {.deedDueAt = later}, {wait, later}},
        {"a file waits for power", {.hasDownload = true}, {wait, tomorrow}},
        {"a file waits for room", {.hasDownloadSetAside = true}, {wait, tomorrow}},
        {"the first of both", {.deedDueAt = soon, .hasDownload = true}, {wait, soon}},
        {"the first of both", {.deedDueAt = later, .hasDownload = true}, {wait, tomorrow}},

        {"no network", {.poll = Poll::first, .mayWork = false}, {wait, now}},
        {"a failure", {.poll = Poll::first, .mayWork = false, .retryAt = soon}, {wait, soon}},
        {"a failure long ago", {.deedDueAt = later, .mayWork = false, .retryAt = soon}, {wait, later}},
        {"no room", {.deedDueAt = now, .mayWork = false, .needsUser = true, .retryAt = soon}, {wait, tomorrow}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        Circumstances at = each.at;
        at.now = now;
        EXPECT_EQ(nextStep(at), each.next);
    }
}

}  // namespace

}  // namespace glimvar
