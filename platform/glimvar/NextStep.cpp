#include "platform/glimvar/NextStep.h"

#include <algorithm>

namespace glimvar {

namespace {

Step::Kind nextWork(const Circumstances& at) {
    using enum Step::Kind;
    const bool hasDeed = at.hasUnqueuedDeed || (at.deedDueAt && *at.deedDueAt <= at.now);
    if (at.poll == Circumstances::Poll::first || (at.poll == Circumstances::Poll::afterDeeds && !hasDeed)) return poll;
    if (hasDeed) return deed;
    if (at.hasDownload && at.mayDownload) return download;
    return at.deedDueAt || at.hasDownload || at.hasDownloadSetAside ? wait : rest;
}

}  // namespace

Step nextStep(const Circumstances& at) {
    using enum Step::Kind;
    const Step::Kind work = nextWork(at);
    if (work == rest || (work != wait && at.mayWork)) return {work};

    const Date tomorrow = at.now.plusSeconds(Date::secondsPerDay);
    if (at.needsUser) return {wait, tomorrow};
    Date until = at.now;
    if (work == wait) until = at.deedDueAt.value_or(tomorrow);
    if (work == wait && (at.hasDownload || at.hasDownloadSetAside)) until = std::min(until, tomorrow);
    return {wait, std::max(until, at.retryAt.value_or(until))};
}

}  // namespace glimvar
