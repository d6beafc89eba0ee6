#pragma once

#include <map>

#include "platform/kondu/Connection.h"

namespace kondu {

// A program's connections that are not yet invalid. It keeps the accepted ones alive, and at the program's end takes
// all apart, so that no cycle through a connection outlives it. For any thread.
class ConnectionTable {
public:
    ~ConnectionTable();

    void add(const std::shared_ptr<Connection>& connection);
    bool keep(const std::shared_ptr<Connection>& accepted);  // false: its peer has too many
    void remove(const Connection& connection);

private:
    struct Row {
        std::weak_ptr<Connection> connection;
        std::shared_ptr<Connection> kept;
        Subscription place;  // among those of its peer
    };

    std::mutex mutex_;
    std::map<const Connection*, Row> rows_;
};

}  // namespace kondu
