#include "platform/plinthos/Guest.h"

#include "platform/kondu/Listener.h"
#include "platform/plinthos/HomeLog.h"
#include "platform/plinthos/Names.h"
#include "platform/queues/Program.h"

namespace plinthos {

Subscription serveHomeProcess(std::string service, std::function<void(kondu::Connection&)> accepted) {
    const auto listener = kondu::Listener::named(std::move(service), Program::current().mainQueue);
    listener->accepted = [accepted = std::move(accepted)](const std::shared_ptr<kondu::Connection>& connection) {
        if (!connection->peer().hasEntitlement(homeEntitlement)) {
            home_log.error("Refusing process %d, which is not the home process", connection->peer().process);
            return connection->invalidate();
        }
        accepted(*connection);
        connection->resume();
    };
    listener->resume();
    return Subscription([listener] { listener->invalidate(); });
}

void afterThisTurn(Task task) { Program::current().mainQueue->async(std::move(task)); }

}  // namespace plinthos
