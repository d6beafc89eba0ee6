/*
 * Opens one listener per service name on the main queue and lets the given function decide on each
 * new connection. Admitted clients are remembered weakly, so that closing can cut them off
 * together with the listeners without keeping them alive before.
 */
#include "lumend/Doors.h"

#include "platform/queues/Program.h"

void Doors::open(std::initializer_list<const char*> services, Admit admit) {
    for (const char* service : services) {
        const auto& listener = listeners_.emplace_back(kondu::Listener::named(service, Program::current().mainQueue));
        listener->accepted = lifetime_.guard([this, admit](const std::shared_ptr<kondu::Connection>& connection) {
            if (!admit(connection)) return connection->invalidate();
            // Clearing out the dead entries at each arrival keeps the list from growing over a
            // long life.
            std::erase_if(clients_, [](const auto& client) { return client.expired(); });
            clients_.push_back(connection);
            // Admit has set the connection up by now, so its messages find their handlers.
            connection->resume();
        });
        listener->resume();
    }
}

void Doors::close() {
    for (const auto& listener : listeners_) listener->invalidate();
    for (const auto& client : clients_)
        if (const auto connection = client.lock()) connection->invalidate();
}
