#pragma once

#include "platform/bluetooth/Advertisement.h"
#include "platform/ether/Ether.h"
#include "platform/log/LogSink.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Files.h"

class TestWorld;

namespace etherd {
class Neighbourhood;
}

// The real etherd inside a test's process. It starts when somebody connects, and keeps its state in the world's folder.
// Declare it after the world; TestNeighbourhood does both, and installs courierd too:
//
//     MemoryEther ether{world};
//     phone.publishInEachProgram<Ether>(ether.entrance());
//
// Used from the test's body.
class MemoryEther {
public:
    explicit MemoryEther(TestWorld& world);
    ~MemoryEther();

    std::shared_ptr<Ether> entrance() const;  // may outlive this object

    void kill();                   // as `kill -9`. Its clients connect again 0.1 s later
    void loseState();              // the same, and its folder is removed
    void setFailure(Error error);  // while there is one, connecting fails with it

    // Runs on etherd's queue, and starts it if need be.
    void inside(const std::function<void(etherd::Neighbourhood&)>& action) const;

    void pushToAccount(const std::string& account, const std::string& topic, const Dictionary& userInfo) const;

    // A thing that is not in the test advertises these bytes, until the subscription ends.
    Subscription advertise(const Bytes& advertisement);
    std::vector<Bytes> advertisements(std::optional<bluetooth::Kind> kind = {}) const;  // what is on the air
    std::size_t scannerCount() const;
    std::size_t repeatingCount() const;  // advertisements whose timer runs

    const Path stateFolder;
    const std::shared_ptr<MemoryLog> log;

private:
    class Entrance;

    const std::shared_ptr<Entrance> entrance_;
    int lastThing_ = 0;
};
