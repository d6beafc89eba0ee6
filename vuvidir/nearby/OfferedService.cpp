/*
 * Runs a service for its callers: it registers with the session table, keeps its advertisement and
 * PIN policy in line with the settings, and takes in sessions up to a limit. Each accepted session
 * shares the one PIN judge, so wrong tries add up across them. Messages go out to named peers or
 * to all proven sessions, with the results gathered into one callback.
 */
#include "vuvidir/nearby/OfferedService.h"

#include <algorithm>

#include "vuvidir/Errors.h"

namespace nearby {

// Sessions share the judge and may hold it longer than the service lives, so its display calls are
// guarded by lifetime_, which has to be declared before judge_.
OfferedService::OfferedService(std::shared_ptr<Sessions> table, const std::string& identifier,
                               const ClientSessions::Listener& listener)
    : table_(std::move(table)),
      sessions_(table_, listener),
      judge_(std::make_shared<PinJudge>(
          table_->host.device, table_->pinTriesOf(identifier),
          PinJudge::Display{lifetime_.guard([listener](const std::string& pin) { listener->showPIN(pin); }),
                            lifetime_.guard([listener] { listener->hidePIN(); })})) {}

Result<void> OfferedService::open(const std::string& identifier, const SFServiceSettings& settings) {
    registration_ = TRY(table_->addService(identifier, std::bind_front(&OfferedService::called, this)));
    return apply(settings);
}

Result<void> OfferedService::apply(const SFServiceSettings& settings) {
    if (settings.action != action_) {
        const auto& advertise = table_->host.advertiseAction;
        if (!advertise) return SFStatusError(kSFStatusUnsupported);
        // TRY leaves before either member is assigned, so after a failure the old advertisement
        // stands, and the same settings are tried anew next time. An empty action ends the
        // advertisement.
        advertisement_ = settings.action.empty() ? Subscription() : TRY(advertise(settings.action));
        action_ = settings.action;
    }
    judge_->setPolicy(settings.pinPolicy);
    return {};
}

Result<void> OfferedService::called(const std::shared_ptr<Session>& session, const Dictionary& request) {
    // Room is made before the caller is added, so the counts in makeRoomFor do not include the
    // calling session.
    if (sessions_.all().size() >= sessionsOfServiceMax && !makeRoomFor(*session))
        return SFStatusError(kSFStatusNoResources);
    sessions_.add(session);
    session->accept(request, judge_);
    return {};
}

// One stranger could fill the service, so the newest session that nothing proves gives way to an own or paired device,
// and to another stranger if its peer has more of them.
bool OfferedService::makeRoomFor(const Session& caller) {
    // An encrypted link stands for an own or paired device, since only those can have one.
    const auto isOwnOrPaired = [this](const Session& session) {
        const auto link = table_->connections.link(session.address.peer);
        return link && link->encrypted;
    };
    const auto countOf = [this](const Session& session) {
        return std::ranges::count_if(
            sessions_.all(), [&](const auto& each) { return each.second->address.peer == session.address.peer; });
    };
    // The search runs from the back, where the newest are. Between strangers, a caller with no
    // session displaces one of a peer that has two, leaving one each; a caller that already has
    // one needs a peer with three. The margin of one keeps two peers from displacing each other in
    // turn.
    const auto newest = std::find_if(sessions_.all().rbegin(), sessions_.all().rend(), [&](const auto& each) {
        return !each.second->info().isProven() && !isOwnOrPaired(*each.second) &&
               (isOwnOrPaired(caller) || countOf(*each.second) > countOf(caller) + 1);
    });
    if (newest == sessions_.all().rend()) return false;
    // The copied pointer keeps the session alive through its own end, even if that takes it out of
    // the map.
    std::shared_ptr(newest->second)->end(SFStatusError(kSFStatusNoResources));
    return true;
}

void OfferedService::send(const SFRecipients& recipients, const Message& message,
                          const ClientSessions::Done& done) const {
    const std::vector<Uuid>& peers = recipients.deviceIDs;
    std::vector<std::shared_ptr<Session>> chosen;
    for (const auto& [sessionID, session] : sessions_.all())
        if (session->hasBegun() &&
            (peers.empty() ? session->info().isProven() : std::ranges::count(peers, session->address.peer) > 0))
            chosen.push_back(session);
    // Without named peers only proven sessions are chosen, and finding none is a success. Named
    // peers need not be proven, but reaching none of them is an error.
    if (chosen.empty()) return done(peers.empty() ? Error() : SFStatusError(kSFStatusNoConnection));

    // Only the first answer counts: the first failure, or the last success.
    const auto left = std::make_shared<std::size_t>(chosen.size());
    for (const auto& session : chosen)
        session->send(message, [left, done](const Error& error) {
            // If the second of three fails and the third succeeds, done is called twice, so it
            // must itself ignore what follows the first call.
            if (--*left == 0 || error) done(error);
        });
}

}  // namespace nearby
