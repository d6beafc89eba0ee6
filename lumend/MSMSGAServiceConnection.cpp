/*
 * Hands each request to the table of album requests by its name and keeps track of clients whose
 * interface is in the foreground. For each person the latest foreground ping stays unanswered
 * while a timer of eight seconds runs, and each new ping renews it.
 */
#include "lumend/MSMSGAServiceConnection.h"

#include "lumend/AlbumRequests.h"

using namespace glimvar;

namespace {
constexpr Duration foregroundPingTime = 8s;
}

MSMSGAServiceConnection::MSMSGAServiceConnection(MSQuolmAlbumConveyDaemon& engine, int process)
    : engine(engine), client(formatText("process %d", process)) {}

void MSMSGAServiceConnection::dispatchAlbumSharingRequest(kondu::Message request) {
    const std::string name = request.body.get(kMSGAFunctionNameKey, "");
    lumendLog.info("%{public}@: Serving message %{public}@ from client %{public}@", *this, name, client);
    // An unknown name is logged and gets no reply.
    if (!serveAlbumRequest(name, *this, std::move(request)))
        lumendLog.error("%{public}@: Unknown request %{public}@ from client %{public}@. Ignoring.", *this, name,
                        client);
}

void MSMSGAServiceConnection::handleForegroundPing(kondu::Message request) {
    const std::string personID = request.body.get(kMSGAPersonIDKey, "");
    if (personID.empty()) return;
    // This comes before the foreground flag is read, so a ping that reports the background also
    // puts off the exit.
    if (engine.delegate) engine.delegate->MSAlbumConveyDaemonDidUnidleMomentarily(engine);
    if (!request.body.get(kMSGAIsUIForegroundKey, false)) return;

    const auto queue = Program::current().mainQueue;
    const auto [timer, isNew] = foregroundPingTimerByPersonID_.try_emplace(
        personID, queue, [this, personID] { foregroundPingTimerDidExpire(personID); });
    // The timer is given a shared pointer to this connection, as its handler uses the connection.
    // Pings at 0 s and 5 s move the end from 8 s to 13 s.
    timer->second.armAt(later(queue->engine.now(), foregroundPingTime), shared_from_this());
    if (isNew) engine.didBeginForegroundFocusForPersonID(personID);
    lumendLog.debug("%{public}@: Holding foreground assertion for personID “%@”", *this, personID);
    // The newer request takes the place of the older, which is answered now. With pings at 0 s and
    // 5 s the first is answered at 5 s and the second at 13 s.
    std::exchange(KonduForegroundRequestByPersonID_[personID], std::move(request)).reply({});
    engine.retryOutstandingActivities();
    engine.theDaemon.retryOutstandingActivities();
}

// The name is taken by value because erasing the timer at the end also destroys the closure that
// holds the original.
void MSMSGAServiceConnection::foregroundPingTimerDidExpire(std::string personID) {
    lumendLog.info("%{public}@: Dropping foreground assertion for personID “%@”", *this, personID);
    engine.didEndForegroundFocusForPersonID(personID);
    KonduForegroundRequestByPersonID_.extract(personID).mapped().reply({});
    foregroundPingTimerByPersonID_.erase(personID);
}
