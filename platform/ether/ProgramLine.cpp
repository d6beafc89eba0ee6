#include "platform/ether/ProgramLine.h"

#include "platform/ether/Ether.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"
#include "platform/settings/SettingsFile.h"

namespace ether {

namespace {

constexpr Log lineLog{"ether"};

// Read and counted under one lock, so that of two descriptions the later has the higher revision.
Hello describeDevice(const Device& device) {
    Hello hello{protocolVersion};
    const SettingsFile file(device.libraryFolder() / "Ether/description.plist", WhenDamaged::startAfresh);
    const auto describe = [&](Dictionary& last) {
        hello.device = DeviceInfo::of(device);
        const Value described = recordFields::encode(hello.device);
        const std::int64_t revision = last.get("revision", std::int64_t{0}) + (last.at("device") != described);
        hello.revision = revision;
        last = {{"revision", revision}, {"device", described}};
    };
    if (const auto counted = file.update(describe); !counted) {
        lineLog.error("The device's description cannot be stored: %{public}@", counted.error());
        Dictionary last = file.read();
        describe(last);  // or etherd would take it for an old one
    }
    return hello;
}

}  // namespace

std::shared_ptr<ProgramLine> deviceLine() { return Program::current().shared<ProgramLine>(); }

std::shared_ptr<ProgramLine> thingLine(DeviceInfo thing) {
    thing.isThing = true;
    return std::make_shared<ProgramLine>(std::move(thing));
}

std::shared_ptr<ProgramLine> onlookerLine() { return std::make_shared<ProgramLine>(DeviceInfo{}); }

void Client::Channel::post(std::function<void(Channel&)> task) {
    queue->async(weakly(this, [task = std::move(task)](Channel& self) {
        if (!self.closed) task(self);
    }));
}

ProgramLine::ProgramLine(std::optional<DeviceInfo> speaker, std::shared_ptr<Queue> queue)
    : speaker_(std::move(speaker)), queue_(queue ? std::move(queue) : Program::current().makeQueue("ether line")) {}

void ProgramLine::add(const std::shared_ptr<Client::Channel>& channel) {
    queue_->async(weakly(this, [number = channel->number, weak = std::weak_ptr(channel)](ProgramLine& self) {
        self.channels_[number] = weak;
        if (self.welcomed_) self.tellConnected(weak);
        if (!self.line_) self.connect();
    }));
}

void ProgramLine::remove(std::uint32_t channel) {
    queue_->async([self = shared_from_this(), channel] {
        self->channels_.erase(channel);
        if (self->channels_.empty()) self->hangUp();
    });
}

void ProgramLine::connect() {
    retry_.reset();
    Result<std::unique_ptr<Stream>> stream = Ether::current()->connect();
    if (!stream) return lost(stream.error());

    const std::uint64_t attempt = ++attempt_;
    line_ = FrameStream::open(*std::move(stream), queue_,
                              weakly(this,
                                     [attempt](ProgramLine& self, Frame frame) {
                                         if (attempt == self.attempt_) self.received(std::move(frame));
                                     }),
                              weakly(this, [attempt](ProgramLine& self, const Error& error) {
                                  if (!self.finishing_.erase(attempt)) self.lost(error);
                              }));
    if (!speaker_) facts_ = Facts().observeAny(queue_, weakly(this, [](ProgramLine& self) { self.describe(); }));
    described_.reset();
    describe();
}

void ProgramLine::describe() {
    if (!line_) return;
    const Hello hello = speaker_ ? Hello{protocolVersion, *speaker_} : describeDevice(Device::current());
    if (described_ && described_->revision == hello.revision && described_->device == hello.device) return;
    described_ = hello;
    line_->send(Frame::of(ServiceID::line, 0, hello));
}

void ProgramLine::received(Frame frame) {
    if (frame.service != ServiceID::line) {
        const auto found = channels_.find(frame.channel);
        const auto channel = found == channels_.end() ? nullptr : found->second.lock();
        if (channel && channel->handlers.received)
            channel->post([frame = std::move(frame)](Client::Channel& self) { self.handlers.received(frame); });
    } else if (const auto refusal = frame.as<Refusal>()) {
        wasRefused_ = true;
        line_->close(posixError(posix::connectionRefused, "the neighbourhood says: " + refusal->reason));
    } else if (frame.as<Welcome>() && !std::exchange(welcomed_, true)) {
        for (const auto& [number, channel] : channels_) tellConnected(channel);
    }
}

void ProgramLine::tellConnected(const std::weak_ptr<Client::Channel>& channel) const {
    const auto held = channel.lock();
    if (!held) return;
    held->post([line = std::weak_ptr(line_)](Client::Channel& self) {
        self.line = line;
        self.connected = true;
        if (self.handlers.connected) self.handlers.connected();
    });
}

void ProgramLine::lost(const Error& error) {
    const bool wasRefused = std::exchange(wasRefused_, false);
    if (welcomed_ && !wasRefused) retryDelay_ = retryDelayMin;
    if (retryDelay_ == retryDelayMin) lineLog.notice("The neighbourhood is out of reach: %{public}@", error);
    line_.reset();
    facts_.cancel();
    welcomed_ = false;
    for (const auto& [number, weak] : channels_) {
        const auto channel = weak.lock();
        if (!channel) continue;
        channel->post([error](Client::Channel& self) {
            self.line.reset();
            self.connected = false;
            if (self.handlers.lost) self.handlers.lost(error);
        });
    }
    retry_.emplace(queue_, weakly(this, [](ProgramLine& self) { self.connect(); }));
    retry_->arm(std::exchange(retryDelay_, std::min(2 * retryDelay_, retryDelayMax)));
}

void ProgramLine::hangUp() {
    retry_.reset();
    retryDelay_ = retryDelayMin;
    facts_.cancel();
    welcomed_ = false;
    if (!line_) return;
    line_->finish();
    finishing_[attempt_++] = std::move(line_);
}

}  // namespace ether
