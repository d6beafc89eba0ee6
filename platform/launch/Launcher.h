#pragma once

#include "platform/launch/Agenda.h"
#include "platform/launch/NotifyPage.h"
#include "platform/launch/Supervisor.h"

namespace launch {

// A device's switchboard: starts programs from their manifests, connects clients to services and says who they are,
// and passes on the posts of notify names. It knows nothing of real processes, so tests run the same logic.
// Lives on its program's main queue.
class Launcher {
public:
    // Starts the manifest's program. `exited` comes later, on the launcher's queue; a signal counts as 128 + signal.
    using Spawn = std::function<Result<Process>(const Manifest&, std::function<void(int status)> exited)>;

    // Begins a new run of the device, so it empties the run folder. `stopped` comes when stop() is through.
    Launcher(Spawn spawn, Task stopped);

    Result<void> install(Manifest manifest);         // refuses an identifier or a service that another one holds
    std::vector<const Manifest*> manifests() const;  // in the order of installation
    void startNow(std::string_view identifier);

    void setAgenda(Agenda* agenda) { agenda_ = agenda; }
    void startWanted();  // those that the agenda wants, at the usual pace
    void post(const std::string& name);

    // Takes in a process that somebody else has started, with the rights of that manifest. The end of its line is
    // its end. `firstWord` is a message that has been taken from the line already.
    void admit(Process process, const Manifest& manifest, std::optional<Message> firstWord = {});

    std::vector<kondu::Peer> programs() const;  // the running ones that have an identifier
    void stop(Duration grace = endingGrace);

private:
    Result<Member*> spawn(const Manifest& manifest);
    Member& addMember(Process process, Member::Origin origin, const Manifest& manifest, std::uint64_t number);
    void removeMember(std::uint64_t number, int status);
    void finishIfStopped();
    Supervisor* supervisorOf(std::string_view identifier) const;

    void received(Member& member, Message message);
    void connect(const Member& client, Message request);
    void postFrom(const Dictionary& fields);
    void tellOfPost(const std::string& name);
    void observe(Member& member, const Dictionary& fields);

    const Spawn spawn_;
    Task stopped_;
    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<Parcel> notifyMemory_;
    const std::shared_ptr<NotifyPage> notifyPage_;
    std::vector<std::unique_ptr<Supervisor>> supervisors_;
    std::map<std::string, Supervisor*> services_;
    std::map<std::uint64_t, std::unique_ptr<Member>> members_;
    std::uint64_t lastMember_ = 0;
    Agenda* agenda_ = nullptr;
    bool stopping_ = false;
    Lifetime lifetime_;
};

}  // namespace launch
