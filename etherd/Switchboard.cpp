/*
 * Keeps a Member for each open line and turns its frames into calls of services. join() ties the
 * line's frames to handle() and its end to drop(). The first frame has to be a hello, from which
 * greet() sets member.device; after that, a new pair of service and channel gets a Caller of its
 * own. An error from handle() is sent as a Refusal and closes the whole line, not just the
 * channel.
 */
#include "etherd/Switchboard.h"

#include <algorithm>

#include "etherd/EtherdLog.h"
#include "etherd/Services.h"

namespace etherd {

namespace {

Error protocolFault(std::string text) { return posixError(posix::protocolError, std::move(text)); }

// An empty device is an onlooker's. A service without a row serves nobody.
bool serves(ServiceID service, const DeviceID& device) {
    return std::ranges::any_of(allServices(), [&](const ServiceRow& row) {
        return row.id == service && (!device.empty() || row.serves == ServiceRow::Serves::onlookersToo);
    });
}

}  // namespace

Switchboard::Switchboard(std::shared_ptr<Queue> queue, Device& device, const Path& stateFolder, Task emptied)
    : neighbourhood(std::move(queue), device, stateFolder), emptied_(std::move(emptied)) {}

void Switchboard::join(std::unique_ptr<Stream> stream) {
    neighbourhood.queue->assertCurrent();
    // Both callbacks hold this iterator, which a list keeps valid while other lines come and go.
    const auto member = members_.emplace(members_.end());
    const auto received = [this, member](const Frame& frame) {
        const Result<void> handled = handle(*member, frame);
        if (handled) return;
        etherdLog.notice("A line is refused: %{public}s", handled.error().text);
        member->line->send(Frame::of(ServiceID::line, 0, ether::Refusal{handled.error().text}));
        member->line->close(handled.error());
    };
    member->line = ether::FrameStream::open(std::move(stream), neighbourhood.queue, received,
                                            [this, member](const Error&) { drop(member); });
}

Result<void> Switchboard::handle(Member& member, const Frame& frame) {
    if (const auto hello = frame.service == ServiceID::line ? frame.as<ether::Hello>() : std::nullopt)
        return greet(member, *hello);
    if (!member.device) return protocolFault("the first frame must be a hello");
    if (!serves(frame.service, *member.device)) return {};
    Service* service = neighbourhood.service(frame.service);
    if (!service) return posixError(posix::inputOutput, "a service cannot start; its state may be damaged");

    const std::pair key(frame.service, frame.channel);
    if (frame.as<ether::CloseChannel>()) {
        // The caller leaves the table first but lives until left() has returned. Closing an
        // unknown channel does nothing.
        if (const auto closed = member.callers.extract(key)) service->left(closed.mapped());
        return {};
    }
    if (!member.callers.contains(key)) {
        if (member.callers.size() >= channelsPerLineMax) return protocolFault("the line has too many channels");
        member.callers.try_emplace(key, ++lastCaller_, *member.device, *member.line, frame.service, frame.channel,
                                   [&member, key, service] { service->caughtUp(member.callers.at(key)); });
    }
    service->received(member.callers.at(key), frame);
    return {};
}

Result<void> Switchboard::greet(Member& member, ether::Hello hello) {
    const DeviceID device = hello.device.id;
    if (hello.version != ether::protocolVersion)
        return protocolFault("this neighbourhood speaks version " + std::to_string(ether::protocolVersion));
    if (device.size() > ether::deviceIDSizeMax) return protocolFault("the device's identifier is too long");
    if (member.device && device != *member.device) return protocolFault("a line speaks for one device only");

    member.said = hello;
    // If another line of the device has said revision 5 and this one says 3, the directory's info
    // takes the place of this line's. said keeps this line's own words for drop().
    for (const Member& other : members_)
        if (!device.empty() && other.device == device && other.said.revision > hello.revision)
            hello.device = neighbourhood.directory.layout().find(device)->info;
    if (member.device) return device.empty() ? Result<void>() : neighbourhood.directory.describe(hello);

    // member.device is set only after this succeeds, so that drop() does not call leave() for a
    // line that never entered.
    if (!device.empty()) TRY(neighbourhood.directory.enter(hello));
    member.device = device;
    member.line->send(Frame::of(ServiceID::line, 0, ether::Welcome{}));
    return {};
}

void Switchboard::drop(std::list<Member>::iterator member) {
    // Comes before erase(), which destroys the callers.
    for (auto& [key, caller] : member->callers) neighbourhood.service(key.first)->left(caller);
    const DeviceID device = member->device.value_or(DeviceID());
    members_.erase(member);
    if (!device.empty()) neighbourhood.directory.leave(device);
    // Either order ends with the highest revision left. After 7 has gone, 3 repeats what the
    // directory holds and 5 then replaces it; or 5 goes first and 3 repeats that.
    for (Member& other : members_)  // or what a copy of the device has said of itself would stay
        if (!device.empty() && other.device == device) (void)greet(other, other.said);
    if (empty() && emptied_) emptied_();
}

}  // namespace etherd
