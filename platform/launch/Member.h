#pragma once

#include <set>

#include "platform/launch/Manifest.h"
#include "platform/launch/MessagePipe.h"
#include "platform/log/Log.h"
#include "platform/queues/Timer.h"

namespace launch {

inline constexpr Log launcherLog{"launcher"};

// How long a program has from the announcement of its end to TERM, and from TERM to KILL.
inline constexpr Duration endingGrace = 3s;

// A process with a line to the launcher: a real one, or a program inside a test.
struct Process {
    int number = 0;
    unsigned user = 0;
    std::shared_ptr<MessagePipe> line;
    std::function<bool(int sender)> speaks;  // whether a message from that sender is its own
    std::function<void(int signal)> signal;  // empty: it is not ours to end
};

class Supervisor;

// One life of a program as the launcher sees it, with the launcher's half of the exchange that ends it.
// Lives on the launcher's queue; owned by the Launcher.
class Member {
public:
    enum class Origin { started, admitted };

    Member(Process process, Origin origin, const Manifest& manifest, std::uint64_t number,
           std::shared_ptr<Parcel> notifyPage);
    ~Member() { process.line->close(); }

    void welcome();  // lets the program begin
    void send(Message message) const { process.line->send(std::move(message)); }
    void receivedAboutEnding(const Message& message);

    void end(Duration grace);  // announces it, then TERM, then KILL
    void lostLine();
    bool takesWork() const { return !leaving_; }
    bool endIsPlanned() const { return planned_; }

    const Process process;
    const Origin origin;
    const kondu::Peer peer;
    Supervisor* supervisor = nullptr;
    std::set<std::string> observedNames;
    bool wasImpersonated = false;

private:
    void leave(Duration grace);

    const std::vector<std::string> services_;
    const std::optional<Duration> idleTimeout_;
    const std::shared_ptr<Parcel> notifyPage_;
    bool leaving_ = false, planned_ = false;
    Timer idleTimer_, termTimer_, killTimer_;
};

}  // namespace launch
