#include "tools/air/Onlooker.h"

#include "platform/launch/process/DeviceFolder.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/DeviceFacts.h"
#include "tools/cli/News.h"

namespace {

constexpr Duration arrivalLimit = 3s, arrivalPause = 50ms;

// Of the device on this machine whose folder has that name; else the name.
std::string identifierOfFolder(const std::string& name) {
    const Path folder = launch::deviceFolder(name).valueOr({});
    if (!launch::isDeviceFolder(folder)) return name;
    return Facts(Device(Program::current().engine, folder)).get(facts::deviceID);
}

}  // namespace

Error neighbourhoodOutOfReach(const Error& cause) {
    return posixError(posix::hostUnreachable,
                      "cannot reach the neighbourhood" + (cause.text.empty() ? "" : ": " + cause.text));
}

Onlooker::~Onlooker() {
    queue_->sync([this] { client_.reset(); });
}

Result<ether::Frame> Onlooker::exchange(ether::ServiceID service, std::function<bool(ether::Client&)> send) {
    const auto outcome = std::make_shared<std::optional<Result<ether::Frame>>>();
    const Semaphore ended;
    const auto end = [outcome, ended](Result<ether::Frame> result) {
        if (!*outcome) outcome->emplace(std::move(result));
        ended.signal();
    };
    const auto connected = [this, outcome, send, end] {
        if (!*outcome && !send(*client_)) end(posixError(posix::messageTooLong));
    };
    const auto lost = [end](const Error& error) { end(neighbourhoodOutOfReach(error)); };
    queue_->sync([&] {
        client_ =
            std::make_unique<ether::Client>(service, queue_, ether::Client::Handlers{connected, end, lost}, line_);
    });
    const Result<void> answered = awaitAnswer(ended, "the neighbourhood", onlookerPatience);
    return queue_->syncValue([&] {
        if (!answered) end(answered.error());
        return **outcome;
    });
}

Result<std::vector<ether::DeviceID>> Onlooker::resolve(const std::vector<std::string>& names) {
    const Instant limit = queue_->engine.now() + arrivalLimit;
    std::vector<ether::DeviceID> devices;
    while (devices.size() < names.size()) {
        const std::string& name = names[devices.size()];
        const auto known = TRY(askDirectory(ether::directory::List{}));
        Result<ether::DeviceID> device = known.resolve(name);
        if (device.error().code == posix::noSuchFile) device = known.resolve(identifierOfFolder(name));
        if (device)
            devices.push_back(*device);
        else if (device.error().code == posix::noSuchFile && queue_->engine.now() < limit)
            Semaphore().wait(arrivalPause);
        else
            return device.error();
    }
    return devices;
}
