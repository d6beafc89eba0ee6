/*
 * Moves bytes between an app and the daemon's end of a stream, with flow control in both
 * directions. write() cuts data into pieces that queue up, and sendWaiting() passes them on while
 * the unconfirmed ones stay within a limit; a confirmation makes room for more. Incoming data goes
 * through ClientsEnd, which confirms it once the app calls `taken`.
 */
#include "vuvidir/SFCompanionStream.h"

#include "platform/queues/Queue.h"

class SFCompanionStream::ClientsEnd final : public SFCompanionStreamEnd {
public:
    explicit ClientsEnd(std::weak_ptr<SFCompanionStream> stream) : stream_(std::move(stream)) {}

    void write(Bytes data, kondu::Reply<Error> confirmed) override {
        const auto stream = stream_.lock();
        if (!stream || !stream->received) return confirmed({});
        // Copied because the handler may bring about end(), which clears the member while it runs.
        const auto handler = stream->received;
        handler(std::move(data), [confirmed] { confirmed({}); });
    }
    void close(Error error) override {
        if (const auto stream = stream_.lock()) stream->end(error);
    }

private:
    const std::weak_ptr<SFCompanionStream> stream_;
};

SFCompanionStream::~SFCompanionStream() {
    for (const Piece& piece : waiting_) piece.completion.abandon();
    if (daemonsEnd_) daemonsEnd_->close(posixError(posix::cancelled));
}

std::shared_ptr<SFCompanionStreamEnd> SFCompanionStream::makeClientsEnd() {
    return std::make_shared<ClientsEnd>(weak_from_this());
}

void SFCompanionStream::write(ByteView data, kondu::Reply<Error> completion) {
    if (closing_ || ended_) return Queue::current()->async([completion] { completion(posixError(posix::brokenPipe)); });
    // 600000 bytes become pieces of 262144, 262144 and 75712, the last of which carries the
    // completion. Empty data still makes one piece, so that its completion is answered.
    do {
        const ByteView piece = data.first(std::min(data.size(), SFCompanionStreamEnd::writeSizeMax));
        data = data.subspan(piece.size());
        waiting_.push_back({Bytes(piece.begin(), piece.end()), data.empty() ? completion : nullptr});
    } while (!data.empty());
    sendWaiting();
}

void SFCompanionStream::close() {
    closing_ = true;
    sendWaiting();
}

void SFCompanionStream::sendWaiting() {
    while (daemonsEnd_ && !waiting_.empty()) {
        const std::size_t cost = SFCompanionStreamEnd::costOfWrite(waiting_.front().data.size());
        // The limit admits 16 full pieces, or 1024 of up to 4096 bytes.
        if (unconfirmed_ + cost > SFCompanionStreamEnd::unconfirmedMax) return;
        Piece piece = std::move(waiting_.front());
        waiting_.pop_front();
        unconfirmed_ += cost;
        daemonsEnd_->write(std::move(piece.data),
                           [weak = weak_from_this(), cost, done = piece.completion](Error error) {
                               const auto self = weak.lock();
                               if (!self) return done.abandon();
                               self->unconfirmed_ -= cost;
                               self->sendWaiting();
                               done(error);
                           });
    }
    // With a daemon's end this is reached only when no piece waits, so the close cannot overtake
    // data.
    if (closing_ && daemonsEnd_) std::exchange(daemonsEnd_, nullptr)->close({});
}

void SFCompanionStream::end(const Error& error) {
    if (std::exchange(ended_, true)) return;
    daemonsEnd_ = nullptr;
    // The handlers are let go of because they may hold the stream itself and would keep it alive.
    received = nullptr;
    for (const Piece& piece : std::exchange(waiting_, {})) piece.completion(posixError(posix::brokenPipe));
    if (const auto handler = std::exchange(closed, nullptr)) handler(error);
}
