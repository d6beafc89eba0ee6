#include "platform/kondu/ConnectionTable.h"

#include "platform/kondu/Limits.h"

namespace kondu {

ConnectionTable::~ConnectionTable() {
    for (const auto& [address, row] : rows_)
        if (const auto connection = row.connection.lock()) connection->discard();
}

void ConnectionTable::add(const std::shared_ptr<Connection>& connection) {
    std::lock_guard lock(mutex_);
    rows_[connection.get()] = {connection, nullptr};
}

bool ConnectionTable::keep(const std::shared_ptr<Connection>& accepted) {
    std::lock_guard lock(mutex_);
    std::size_t& count = keptForProcess_[accepted->peer().process];
    if (count == connectionsPerProcessMax) return false;
    ++count;
    rows_[accepted.get()] = {accepted, accepted};
    return true;
}

void ConnectionTable::remove(const Connection& connection) {
    std::unique_lock lock(mutex_);
    const auto row = rows_.extract(&connection);
    const int process = connection.peer().process;
    if (row && row.mapped().kept && --keptForProcess_[process] == 0) keptForProcess_.erase(process);
    lock.unlock();
}

}  // namespace kondu
