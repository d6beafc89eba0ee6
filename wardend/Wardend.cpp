#include "wardend/Wardend.h"

#include "platform/kondu/Listener.h"
#include "platform/queues/Program.h"
#include "wardend/Holder.h"
#include "wardend/PowerSourceKeeper.h"
#include "wardend/UnlockedBagKeeper.h"

namespace {

Keepers makeKeepers(Device& device) {
    return {
        {heldKind::unlockedBag, std::make_shared<UnlockedBagKeeper>(device)},
        {heldKind::powerSource, std::make_shared<PowerSourceKeeper>(device)},
    };
}

// Gives each client a Holder. Lives on the main queue for as long as the program runs.
class Wardend {
public:
    explicit Wardend(Program& program)
        : keepers_(makeKeepers(program.device)),
          listener_(kondu::Listener::named(std::string(wardenServiceName), program.mainQueue)) {
        listener_->accepted = [this](const std::shared_ptr<kondu::Connection>& connection) { accept(*connection); };
        listener_->resume();
    }

private:
    void accept(kondu::Connection& connection) {
        const auto holder = std::make_shared<Holder>(connection, ++lastHold_, keepers_);
        connection.exportObject<Warden>(holder);
        connection.invalidated = [holder] { holder->release(); };
        connection.resume();
    }

    const Keepers keepers_;
    const std::shared_ptr<kondu::Listener> listener_;
    Keeper::HoldID lastHold_ = 0;
};

}  // namespace

void startWardend() {
    Program& program = Program::current();
    program.publish<Wardend>(std::make_shared<Wardend>(program));
}
