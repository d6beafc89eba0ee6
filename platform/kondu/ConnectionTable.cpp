/*
 * Keeps a row per connection under its address, with a strong reference and a counted place for
 * accepted ones.
 */
#include "platform/kondu/ConnectionTable.h"

#include "platform/kondu/Holdings.h"
#include "platform/kondu/Limits.h"
#include "platform/queues/Program.h"

namespace kondu {

ConnectionTable::~ConnectionTable() {
    for (const auto& [address, row] : rows_)
        if (const auto connection = row.connection.lock()) connection->discard();
}

void ConnectionTable::add(const std::shared_ptr<Connection>& connection) {
    std::lock_guard lock(mutex_);
    rows_[connection.get()] = {connection, nullptr, {}};
}

bool ConnectionTable::keep(const std::shared_ptr<Connection>& accepted) {
    constexpr Holdings::Kind connections{"connections", connectionsPerProcessMax};
    auto place = accepted->queue()->program.shared<Holdings>()->take(accepted->peer().process, connections);
    // A refused connection gets no row, so the table does not keep it alive.
    if (!place) return false;
    std::lock_guard lock(mutex_);
    rows_[accepted.get()] = {accepted, accepted, std::move(*place)};
    return true;
}

void ConnectionTable::remove(const Connection& connection) {
    std::unique_lock lock(mutex_);
    const auto row = rows_.extract(&connection);
    // Unlocks before `row` dies: it may hold the last reference, and the connection's destructor
    // calls remove() again, which would deadlock here.
    lock.unlock();
}

}  // namespace kondu
