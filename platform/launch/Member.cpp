/*
 * Carries out the launcher's half of a program's life and end. After welcome() the idle timer asks
 * the program whether it may end, and each report of activity sets that timer again. The program's
 * own announcement, a lost line or end() leads to leave(), which starts the chain from TERM to
 * KILL.
 */
#include "platform/launch/Member.h"

#include <algorithm>
#include <csignal>

#include "platform/queues/Program.h"
#include "platform/values/Archive.h"

namespace launch {

Member::Member(Process process, Origin origin, const Manifest& manifest, std::uint64_t number,
               std::shared_ptr<Parcel> notifyPage)
    : process(std::move(process)),
      origin(origin),
      peer{this->process.number, this->process.user,       number, manifest.identifier, manifest.entitlements,
           manifest.sandboxed,   manifest.deniedOperations},
      services_(manifest.allServices()),
      idleTimeout_(origin == Origin::started ? manifest.idleTimeout : std::nullopt),
      notifyPage_(std::move(notifyPage)),
      idleTimer_(Program::current().mainQueue,
                 [this] {
                     send({{{"op", op::mayEnd}, {"idle", idleTimeout_->count()}}});
                 }),
      termTimer_(Program::current().mainQueue,
                 [this] {
                     this->process.signal(SIGTERM);
                     killTimer_.arm(endingGrace);
                 }),
      killTimer_(Program::current().mainQueue, [this] {
          launcherLog.warning("%{public}s does not end and is killed", peer.bundle);
          this->process.signal(SIGKILL);
      }) {}

void Member::welcome() {
    send({{{"op", op::welcome}, {"peer", archive(peer)}, {"services", toArray(services_)}}, notifyPage_});
    if (idleTimeout_) idleTimer_.arm(*idleTimeout_);
}

void Member::receivedAboutEnding(const Message& message) {
    if (message.op() == op::wantEnd) {
        // Whatever was sent before this question arrives before it, and keeps the program busy.
        send({{{"op", op::mayEnd}}});
    } else if (message.op() == op::busy && idleTimeout_ && !leaving_) {
        // A lasting transaction stops the idle clock altogether; only a later busy message without
        // "lasting" starts it again.
        if (message.fields.get("lasting", false)) return idleTimer_.cancel();
        const Duration idle(message.fields.get("idle", std::int64_t{0}));
        // Time already spent idle counts: with a timeout of 30 s and 10 s of idleness, the timer
        // gets 20 s. The clamp keeps the delay between zero and the whole timeout.
        idleTimer_.arm(*idleTimeout_ - std::clamp(idle, 0ns, *idleTimeout_));
    } else if (message.op() == op::ending) {
        // The supervisor does not take a planned end for a crash, whatever its status; a line lost
        // without this word leaves the end unplanned.
        planned_ = true;
        leave(endingGrace);
    }
}

void Member::end(Duration grace) {
    planned_ = true;
    send({{{"op", op::terminationImminent}}});
    leave(grace);
}

void Member::lostLine() { leave(endingGrace); }

void Member::leave(Duration grace) {
    idleTimer_.cancel();
    // Only the first call arms the timer, so a lost line after an announced end does not prolong
    // the grace.
    if (!std::exchange(leaving_, true) && process.signal) termTimer_.arm(grace);
}

}  // namespace launch
