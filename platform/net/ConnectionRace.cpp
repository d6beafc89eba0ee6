/*
 * Starts attempts one by one, by timer or on a failure, until one connects or all have failed. The
 * position in attempts_ is both the next address to try and the place reported to the caller.
 */
#include "platform/net/ConnectionRace.h"

ConnectionRace::ConnectionRace(std::shared_ptr<Network> network, std::vector<NetworkAddress> addresses,
                               NetworkRoute route, std::shared_ptr<Queue> queue, Done done)
    : network_(std::move(network)),
      addresses_(std::move(addresses)),
      route_(std::move(route)),
      queue_(std::move(queue)),
      done_(std::move(done)),
      headStart_(queue_, [this] { startNext(); }) {
    CHECK(!addresses_.empty());
    startNext();
}

void ConnectionRace::startNext() {
    constexpr Duration headStart = 100ms;
    const std::size_t place = attempts_.size();
    if (place == addresses_.size()) return;
    attempts_.push_back(
        network_->connect(addresses_[place], route_, queue_, std::bind_front(&ConnectionRace::settled, this, place)));
    if (attempts_.size() < addresses_.size()) headStart_.arm(headStart);
}

void ConnectionRace::settled(std::size_t place, Result<NetworkConnection> connection) {
    // Of three addresses, the first two failures move on and the third delivers its error. Once
    // all have started, startNext does nothing.
    if (!connection && ++failures_ < addresses_.size()) return startNext();
    headStart_.cancel();
    attempts_.clear();
    // The handler is moved out first and no member is touched afterwards, since the call may
    // destroy this race.
    std::exchange(done_, nullptr)(std::move(connection), place);
}
