/*
 * Keeps a supervisor for each installed manifest and a member for each line to a process, and
 * passes messages between them on the main queue. Members come from spawn() or admit() and share
 * addMember(), which sends their messages to received(). From there connections go to the
 * supervisor of a service or the owner of an endpoint, and posts to observers and manifests. A
 * service is refused until install() has registered it. removeMember() takes a member out and,
 * once the device is stopping, looks whether the stop is complete.
 */
#include "platform/launch/Launcher.h"

#include <algorithm>

#include "platform/launch/DeviceStopping.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"

namespace launch {
namespace {
// Together they hold one member to 4096 names of 1024 bytes, 4 MiB of text.
constexpr std::size_t observedNamesMax = 4096, observedNameSizeMax = 1024;
constexpr int linesPerProcessMax = 64;
}  // namespace

// notifyPage_ maps the descriptor in notifyMemory_, which must therefore be declared ahead of it;
// addMember() gives new members the same memory.
Launcher::Launcher(Spawn spawn, Task stopped)
    : spawn_(std::move(spawn)),
      stopped_(std::move(stopped)),
      queue_(Program::current().mainQueue),
      notifyMemory_(std::make_shared<Parcel>(Parcel{*NotifyPage::create()})),
      notifyPage_(*NotifyPage::map(notifyMemory_->descriptor)) {
    const Path runFolder = Device::current().runFolder();
    std::error_code problem;
    remove_all(runFolder, problem);
    if (problem || !makeFolders(runFolder)) launcherLog.error("%{public}@ cannot be emptied", runFolder);
}

Result<void> Launcher::install(Manifest manifest) {
    queue_->assertCurrent();
    // Both checks come before the first change, so a refused manifest leaves no trace.
    if (supervisorOf(manifest.identifier))
        return posixError(posix::exists, "two manifests have the identifier " + manifest.identifier);
    for (const std::string& service : manifest.allServices())
        if (services_.contains(service)) return posixError(posix::exists, "two manifests hold the service " + service);

    // Copies the identifier before the manifest is moved away, and looks up agenda_ at each call,
    // so that it may be set after the installation.
    const auto isWanted = [this, identifier = manifest.identifier] { return agenda_ && agenda_->wants(identifier); };
    const auto& supervisor = supervisors_.emplace_back(std::make_unique<Supervisor>(
        std::move(manifest), [this](const Manifest& own) { return spawn(own); }, isWanted));
    for (const std::string& service : supervisor->manifest.allServices()) services_[service] = supervisor.get();
    return {};
}

std::vector<const Manifest*> Launcher::manifests() const {
    std::vector<const Manifest*> manifests;
    for (const auto& supervisor : supervisors_) manifests.push_back(&supervisor->manifest);
    return manifests;
}

Supervisor* Launcher::supervisorOf(std::string_view identifier) const {
    for (const auto& supervisor : supervisors_)
        if (supervisor->manifest.identifier == identifier) return supervisor.get();
    return nullptr;
}

void Launcher::startNow(std::string_view identifier) {
    queue_->assertCurrent();
    if (Supervisor* supervisor = supervisorOf(identifier)) supervisor->startNow();
}

void Launcher::startWanted() {
    queue_->assertCurrent();
    for (const auto& supervisor : supervisors_)
        if (agenda_->wants(supervisor->manifest.identifier)) supervisor->startIfNeeded();
}

Result<Member*> Launcher::spawn(const Manifest& manifest) {
    // Drawn before the start, because the exit handler needs it to find a member that is added
    // only afterwards.
    const std::uint64_t number = ++lastMember_;
    Process process = TRY(spawn_(manifest, lifetime_.guard([this, number](int status) {
        Member& member = *members_.at(number);
        // Its last words first, or a connection that it has confirmed would be delivered twice.
        member.process.line->drain();
        launcherLog.write(status ? logLevel::warning : logLevel::info,
                          "%{public}s (process %d) has ended with status %d",
                          {member.peer.bundle, member.peer.process, status});
        removeMember(number, status);
    })));
    launcherLog.info("Started %{public}s as process %d", manifest.identifier, process.number);
    if (agenda_) agenda_->started(manifest.identifier);
    return &addMember(std::move(process), Member::Origin::started, manifest, number);
}

void Launcher::admit(Process process, const Manifest& manifest, std::optional<Message> firstWord) {
    queue_->assertCurrent();
    if (stopping_) return process.line->close();
    const auto isItsLine = [&](const auto& entry) { return entry.second->peer.process == process.number; };
    // A process may have several lines, with a member for each; with 64 open, the next is closed.
    if (std::ranges::count_if(members_, isItsLine) >= linesPerProcessMax) {
        launcherLog.warning("Process %d is turned away: it has too many lines", process.number);
        return process.line->close();
    }
    Member& member = addMember(std::move(process), Member::Origin::admitted, manifest, ++lastMember_);
    if (Supervisor* supervisor = manifest.services.empty() ? nullptr : supervisorOf(manifest.identifier))
        supervisor->takeOver(member);
    else
        member.welcome();
    // Comes last, since received() looks at the member's supervisor.
    if (firstWord) received(member, *std::move(firstWord));
}

Member& Launcher::addMember(Process process, Member::Origin origin, const Manifest& manifest, std::uint64_t number) {
    members_[number] = std::make_unique<Member>(std::move(process), origin, manifest, number, notifyMemory_);
    Member& member = *members_[number];
    member.process.line->start(
        queue_, [this, &member](Message message) { received(member, std::move(message)); },
        [this, &member] {
            // The exit handler in spawn() still needs a started member, and brings its status. For
            // an admitted one the loss of its line is the end, and counts as status 0.
            if (member.origin == Member::Origin::started)
                member.lostLine();
            else
                removeMember(member.peer.number, 0);
        });
    return member;
}

void Launcher::removeMember(std::uint64_t number, int status) {
    // Out of the map first, so that whatever the agenda and the supervisor do next no longer meets
    // the ended member. The number must be in the map.
    const auto member = std::move(members_.extract(number).mapped());
    if (member->supervisor) {
        if (agenda_) agenda_->ended(member->peer.bundle, status);
        member->supervisor->ended(*member, status);
    }
    finishIfStopped();
}

std::vector<kondu::Peer> Launcher::programs() const {
    std::vector<kondu::Peer> programs;
    // Members without a bundle are left out, so they do not hold up finishIfStopped().
    for (const auto& [number, member] : members_)
        if (!member->peer.bundle.empty()) programs.push_back(member->peer);
    return programs;
}

void Launcher::stop(Duration grace) {
    queue_->assertCurrent();
    if (std::exchange(stopping_, true)) return;
    launcherLog.notice("The device stops");
    notifyPage_->slot(deviceStoppingName).state = 1;
    for (const auto& supervisor : supervisors_) supervisor->stop();
    for (const auto& [number, member] : members_) member->end(grace);
    // With no program left, no removal would follow to complete the stop.
    finishIfStopped();
}

void Launcher::finishIfStopped() {
    // Cleared before the call, so it runs once even if later removals come here again.
    if (stopping_ && stopped_ && programs().empty()) std::exchange(stopped_, nullptr)();
}

void Launcher::received(Member& member, Message message) {
    if (!member.process.speaks(message.sender)) {
        if (!std::exchange(member.wasImpersonated, true))
            launcherLog.warning("Process %d speaks on the line of process %d, and is not heard", message.sender,
                                member.peer.process);
        return;
    }
    const std::string_view name = message.op();
    // A confirm from a member without a supervisor falls through to the last branch, as does an
    // unknown op.
    if (name == op::connect)
        connect(member, std::move(message));
    else if (name == op::confirm && member.supervisor)
        member.supervisor->confirmed(message.fields.get("number", std::uint64_t{0}));
    else if (name == op::post)
        postFrom(message.fields);
    else if (name == op::observe)
        observe(member, message.fields);
    else if (name == op::forget)
        member.observedNames.erase(message.fields.get("name", ""));
    else
        member.receivedAboutEnding(message);
}

void Launcher::connect(const Member& client, Message request) {
    Message connection{{{"op", op::connection}, {"peer", archive(client.peer)}}, std::move(request.parcel)};
    if (const auto* endpoint = request.fields.find<Endpoint>("endpoint")) {
        connection.fields["token"] = endpoint->token;
        // The endpoint's process is looked up as a key of members_, hence as a member's number and
        // not as peer.process. If the owner is gone, the connection is dropped and the client gets
        // no reply.
        const auto owner = members_.find(endpoint->process);
        if (owner != members_.end() && connection.parcel) owner->second->send(std::move(connection));
        return;
    }

    const auto service = services_.find(request.fields.get("service", ""));
    const bool refused = service == services_.end();
    // Sent whether or not a parcel came, but not for a request without a number.
    if (const auto number = request.fields.at("request").to<std::uint64_t>())
        client.send({{{"op", op::routed}, {"request", *number}, {"refused", refused}}});
    if (refused || !connection.parcel) return;
    connection.fields["service"] = service->first;
    service->second->deliver(std::move(connection));
}

void Launcher::post(const std::string& name) {
    ++notifyPage_->slot(name).posts;
    tellOfPost(name);
}

void Launcher::postFrom(const Dictionary& fields) {
    const std::string name = fields.get("name", "");
    // A post marked counted is taken to be on the page already: a count of 7 stays 7, and
    // otherwise becomes 8.
    if (!fields.get("counted", false)) ++notifyPage_->slot(name).posts;
    tellOfPost(name);
    if (agenda_) agenda_->posted(name);
}

void Launcher::tellOfPost(const std::string& name) {
    // Observing a name and listing it in the manifest are separate: the first brings posted, the
    // second event.
    for (const auto& [number, member] : members_)
        if (member->observedNames.contains(name)) member->send({{{"op", op::posted}, {"name", name}}});
    for (const auto& supervisor : supervisors_)
        if (std::ranges::count(supervisor->manifest.notifyNames, name) > 0)
            supervisor->deliver({{{"op", op::event}, {"name", name}}});
}

void Launcher::observe(Member& member, const Dictionary& fields) {
    const std::string name = fields.get("name", "");
    if (member.observedNames.size() >= observedNamesMax || name.size() > observedNameSizeMax)
        return launcherLog.error("Process %d observes too many notify names, or too long a one", member.peer.process);
    member.observedNames.insert(name);
    const std::uint64_t posts = notifyPage_->slot(name).posts;
    // Catches posts from before the observing began: with 5 seen and 7 on the page, one posted
    // goes out for both. Without seen the default equals the count, and nothing is sent.
    if (fields.get("seen", posts) != posts) member.send({{{"op", op::posted}, {"name", name}}});
}

}  // namespace launch
