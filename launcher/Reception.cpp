#include "launcher/Reception.h"

#include <sys/socket.h>

#include <algorithm>

#include "platform/launch/process/SocketPipe.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace launch {
namespace {

constexpr Duration firstWordTimeMax = 10s, pauseWithoutDescriptors = 1s;
constexpr int silentCallersPerProcessMax = 256;

bool isRequest(std::string_view name) {
    return name == op::adopt || name == op::run || name == op::programs || name == op::stop;
}

}  // namespace

Reception::Reception(Launcher& launcher, Descriptor listener, std::function<void(Duration)> stop)
    : launcher_(launcher), stop_(std::move(stop)), queue_(Program::current().mainQueue), adoption_(launcher) {
    listener_ = queue_->engine.watch(std::move(listener), Watch::Event::readable, [this] {
        queue_->async([this] { acceptCaller(); });
        return false;
    });
    listener_->arm();
}

// One at a time, so that first words are heard in between.
void Reception::acceptCaller() {
    Descriptor socket(accept4(listener_->descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!socket && errno != EAGAIN) return void(queue_->after(pauseWithoutDescriptors, [this] { listener_->arm(); }));
    if (socket) greet(std::move(socket));
    listener_->arm();
}

void Reception::greet(Descriptor socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    if (getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) || peer.uid != geteuid())
        return launcherLog.warning("Process %d of another user is turned away", peer.pid);
    const auto isFromThere = [&](const auto& entry) { return entry.second.process == peer.pid; };
    if (std::ranges::count_if(callers_, isFromThere) >= silentCallersPerProcessMax)
        return launcherLog.warning("Process %d is turned away: too many of its connections say nothing", peer.pid);

    const std::uint64_t caller = ++lastCaller_;
    const Task dismiss = [this, caller] { release(caller)->close(); };
    const auto line = SocketPipe::make(queue_->engine, std::move(socket));
    callers_[caller] = {peer.pid, line, queue_->after(firstWordTimeMax, dismiss)};
    line->start(
        queue_, [this, caller](Message message) { heard(release(caller), std::move(message)); }, dismiss);
}

std::shared_ptr<MessagePipe> Reception::release(std::uint64_t caller) {
    const auto released = callers_.extract(caller);
    queue_->cancel(released.mapped().timeOut);
    return released.mapped().line;
}

void Reception::heard(std::shared_ptr<MessagePipe> line, Message firstWord) {
    if (const int process = firstWord.sender; !isRequest(firstWord.op()))
        return launcher_.admit(nobody(process, std::move(line)), {}, std::move(firstWord));

    const Result<Message> answered = answer(firstWord);
    Message message = answered ? *answered : Message{{{"error", answered.error().text}}};
    message.fields["op"] = op::answer;
    line->send(std::move(message));
    line->close();
}

Result<Message> Reception::answer(const Message& request) {
    if (request.op() == op::adopt)
        return Message{{}, std::make_shared<Parcel>(Parcel{TRY(adoption_.adopt(request.sender))})};
    if (request.op() == op::run) {
        TRY(Facts().read());
        const Manifest* manifest = TRY(adoption_.expect(request.sender, request.fields.get("identifier", "")));
        return Message{{{"program", manifest->program.native()}, {"arguments", toArray(manifest->arguments)}}};
    }
    if (request.op() == op::programs) {
        Array programs;
        for (const kondu::Peer& program : launcher_.programs())
            programs.push_back(Dictionary{{"identifier", program.bundle}, {"process", program.process}});
        return Message{{{"programs", std::move(programs)}}};
    }
    queue_->async([this, grace = request.fields.get("now", false) ? 0ns : endingGrace] { stop_(grace); });
    return Message{};
}

}  // namespace launch
