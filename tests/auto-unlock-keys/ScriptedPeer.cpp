#include "tests/auto-unlock-keys/ScriptedPeer.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockPipe.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/nearby/SFBLEPipe.h"
#include "platform/qdn/Topics.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

struct ScriptedPeer::Ears final : QDNServiceDelegate {
    Ears() { service.addDelegate(*this, Program::current().mainQueue); }

    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf, const std::string& fromID,
                                   const QDNMessageContext&) override {
        messages.push_back({protobuf.type, fromID.substr(qdn::devicePrefix.size()), protobuf.data});
    }

    QDNService service{SDAutoUnlockTransport::unlockTopic};
    std::vector<Message> messages;
    std::vector<Bytes> frames;
};

Bytes ScriptedPeer::Message::payload() const {
    return proto::decodeOrEmpty<SDAutoUnlockSessionWrapper>(envelope).payload.value();
}

ScriptedPeer::ScriptedPeer(TestDevice& device)
    : device(device),
      program_(device.client({.identifier = "com.example.scripted",
                              .entitlements = {{qdn::topicsEntitlement, Array{SDAutoUnlockTransport::unlockTopic}}}})),
      ears_(program_.keep(program_.run([] { return std::make_unique<Ears>(); })).get()) {
    device.world.settle();
}

Uuid ScriptedPeer::keysSession() { return *Uuid::parse(SDAutoUnlockTransport::keysSessionID); }

void ScriptedPeer::send(const TestDevice& to, std::uint16_t type, const Bytes& payload, const Uuid& session) {
    sendEnvelope(to, type, envelope::forDeviceMessaging(session, payload).data());
}

void ScriptedPeer::sendEnvelope(const TestDevice& to, std::uint16_t type, const Bytes& envelope) {
    const std::string destination = std::string(qdn::devicePrefix) + TestNeighbourhood::idOf(to);
    program_.run([&] { *ears_->service.sendProtobuf({envelope, type}, {destination}, 0); });
    device.world.settle();
}

std::vector<ScriptedPeer::Message> ScriptedPeer::takeMessages() {
    device.world.settle();
    return std::exchange(ears_->messages, {});
}

void ScriptedPeer::openPipe(const TestDevice& pairedDevice) {
    pipe_ = program_
                .keep(SFBLEPipe::start(program_.program(), TestNeighbourhood::bluetoothIDOf(device),
                                       [peer = TestNeighbourhood::bluetoothIDOf(pairedDevice)] { return peer; }))
                .get();
    pipe_->addFrameHandlerForType(SDAutoUnlockPipe::frameType,
                                  [ears = ears_](std::uint8_t, const Bytes& frame) { ears->frames.push_back(frame); });
    device.world.settle();
}

void ScriptedPeer::sendFrame(const Bytes& frame) {
    pipe_->sendFrameType(SDAutoUnlockPipe::frameType, frame, [](const Error&) {});
    device.world.settle();
}

std::vector<Bytes> ScriptedPeer::takeFrames() {
    device.world.settle();
    return std::exchange(ears_->frames, {});
}
