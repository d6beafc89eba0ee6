#include "Daemon/nearby/SFBLEPipe.h"

#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"

namespace {

constexpr nearby::Connections::Client pipeClient = 0;

}  // namespace

SFBLEPipe::SFBLEPipe(Program& program, PairedDevice pairedDevice)
    : dispatchQueue(program.makeQueue("com.velmar.sharing.BTPipe")), pairedDevice_(std::move(pairedDevice)) {}

std::shared_ptr<SFBLEPipe> SFBLEPipe::start(Program& program, const Uuid& ownIdentifier, PairedDevice pairedDevice) {
    const std::shared_ptr<SFBLEPipe> made(new SFBLEPipe(program, std::move(pairedDevice)));
    made->onQueue([ownIdentifier](SFBLEPipe& pipe) {
        const auto admits = [&pipe](const nearby::LinkInfo& link) {
            return link.encrypted && link.peer == pipe.pairedDevice_();
        };
        pipe.connections_.emplace(
            pipe.dispatchQueue,
            nearby::Connections::Options{
                .port = identifier, .ownIdentifier = ownIdentifier, .admits = admits, .waitLimit = linkLimit});
    });
    return made;
}

void SFBLEPipe::addFrameHandlerForType(std::uint8_t type, FrameHandler handler) {
    onQueue([type, handler = std::move(handler)](SFBLEPipe& pipe) {
        pipe.connections_->setFrameHandler(type, [&pipe, handler](const nearby::LinkInfo& link, const auto& frame) {
            if (link.peer == pipe.pairedDevice_()) handler(frame.type, frame.payload);
        });
    });
}

void SFBLEPipe::sendFrameType(std::uint8_t type, Bytes payload, Completion completion) {
    onQueue([frame = nearby::Frame{type, std::move(payload)}, completion = std::move(completion)](SFBLEPipe& pipe) {
        nearby::Connections& connections = *pipe.connections_;
        const std::optional<Uuid> peer = pipe.pairedDevice_();
        // A link that is up is encrypted and needs no client, so only a send makes this end call again.
        if (peer && (connections.link(*peer) || connections.addClient(*peer, pipeClient, nearby::Secrecy::required)))
            connections.send(*peer, pipeClient, frame, completion);
        else if (completion)
            completion(SFStatusError(kSFStatusNoConnection));
    });
}

void SFBLEPipe::pairingsChanged() {
    onQueue([](SFBLEPipe& pipe) {
        for (const Uuid& peer : pipe.connections_->peers())
            if (peer != pipe.pairedDevice_()) pipe.connections_->drop(peer);
    });
}
