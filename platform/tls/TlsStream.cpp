/*
 * Lays TLS over another stream. Bytes from the lower stream enter decrypt(), which runs the
 * engine, sends its replies down and offers the plain text upwards; sendSome() takes plain text
 * the other way. Questions of the handshake go out through ask(), and answer() brings the reply
 * back and pulls again. The engine and the sending fields are guarded by the mutex, while the
 * reading fields belong to the queue.
 */
#include "platform/tls/TlsStream.h"

#include "platform/queues/Lifetime.h"
#include "platform/streams/StreamCore.h"
#include "platform/tls/TlsEngine.h"

namespace {

constexpr std::size_t pieceSize = 144 << 10;  // a whole read of the socket, or a block of 128 KiB with its framing
// Only one piece is ever on its way. All else is answers to a peer that keeps asking for new keys and does not read.
constexpr std::size_t unreadMax = pieceSize + (32 << 10);

// Joins the TLS machine to the lower stream. Plain bytes count as sent once their records have left that stream.
class TlsCore final : public StreamCore, public TlsStream {
public:
    // The engine reads options_, not the moved parameter, so options_ must stay declared before
    // engine_.
    TlsCore(std::unique_ptr<Stream> lower, const TlsContext& context, TlsClientOptions options)
        : options_(std::move(options)), lower_(std::move(lower)), engine_(context, options_.serverName) {}

    bool established() const override {
        Lock lock(mutex());
        return engine_.established();
    }

    CertificateChain peerChain() const override {
        Lock lock(mutex());
        return engine_.established() ? engine_.peerChain() : CertificateChain();
    }

    SecureBytes exportKey(std::string_view label) const override {
        Lock lock(mutex());
        return engine_.exportKey(label);
    }

    void discardInput(Task arrived) override { discarded_ = std::move(arrived); }

private:
    using State = TlsEngine::State;

    void startLower() {
        // The lower stream belongs to this object, so a strong reference in its handler would be a
        // cycle that keeps both alive. Once the core is gone, all input counts as used.
        lower_->received = [weak = weak_from_this(), this](std::string_view input) {
            const auto held = weak.lock();
            return held ? decrypt(input) : input.size();
        };
        lower_->gone = weakly(this, [](TlsCore& self) { self.peerHasGone(); });
        lower_->ended = weakly(this, [](TlsCore& self) { self.inputIsOver({}); });
        lower_->closed = weakly(this, [](TlsCore& self, Error error) { self.inputIsOver(std::move(error)); });
        lower_->start(queue_);
    }

    void pull() override {
        // The lower stream starts at the first pull and not in the constructor, where
        // weak_from_this() would still be empty.
        if (!std::exchange(lowerStarted_, true)) startLower();
        // Goes on without new bytes: the engine may still hold decrypted text, or a question may
        // just have been answered.
        decrypt({});
        if (wantsInput()) lower_->resume();
    }

    // Answers how much of the input it used.
    std::size_t decrypt(std::string_view input) {
        const std::size_t all = input.size();
        char plain[pieceSize];
        // Another round is needed only when the buffer came back full; a shorter result means that
        // the engine has run dry or stopped. wantsInput() is asked each time because a handler
        // called in the loop may change it.
        for (bool more = true; more && wantsInput();) {
            if (discarded_) {
                // Emptying the view makes the bytes count as used, though the engine never sees
                // them.
                if (!std::exchange(input, {}).empty()) discarded_();
                break;
            }
            Lock lock(mutex());
            const State before = engine_.state();
            const std::size_t size = engine_.read(input, plain);
            const State state = engine_.state();
            const bool justEstablished = before == State::handshake && engine_.established();
            // Sent even when the engine has just failed, so that its alert still reaches the peer.
            sendOutput();
            // sendSome() takes nothing before the handshake is done, so data written earlier has
            // been waiting for this.
            if (justEstablished) flush();
            if (state == State::failed) readError_ = engine_.error();
            if (lower_->unsent() > unreadMax) readError_ = posixError(posix::noBuffers);
            inputOver_ |= state == State::ended || readError_;
            // The handlers below may call functions such as peerChain(), which take the mutex
            // themselves.
            lock.unlock();

            // Asks only when the state changes; otherwise each further call during a standing
            // question would ask it again.
            if (state != before) ask(state);
            if (justEstablished && options_.established && wantsInput()) options_.established();
            if (size > 0) offer({plain, size});
            more = size == sizeof plain;
        }
        if (inputOver_) endWhenAllIsTaken();
        // With 1000 bytes given and 400 left this answers 600. Input that arrives while a question
        // stands is not counted as used.
        return all - input.size();
    }

    void ask(State question) {
        const auto& queue = options_.questionQueue ? options_.questionQueue : queue_;
        if (question == State::asksTrust)
            queue->async(weakly(this, [chain = engine_.peerChain()](TlsCore& self) {
                // Without a trust handler, or after closing, the answer is no. A missing identity
                // handler below instead lets the handshake go on without a certificate.
                const bool trusted = self.isOpen() && self.options_.trust && self.options_.trust(chain);
                self.answer([trusted](TlsEngine& engine) { engine.answerTrust(trusted); });
            }));
        if (question == State::asksIdentity)
            queue->async(weakly(this, [](TlsCore& self) {
                const auto identity = self.isOpen() && self.options_.identity ? self.options_.identity() : std::nullopt;
                self.answer([identity](TlsEngine& engine) { engine.answerIdentity(identity); });
            }));
    }

    // Carries the answer from the question's queue back to the core's own work. The pull
    // afterwards is needed because the peer may be waiting for us, so that no new bytes would come
    // to move the handshake on. The lock is released first, since decrypt() takes it again.
    void answer(std::function<void(TlsEngine&)> give) {
        Lock lock(mutex());
        post([this, give = std::move(give)] {
            Lock lock(mutex());
            give(engine_);
            lock.unlock();
            pull();
        });
    }

    bool isOpen() {
        Lock lock(mutex());
        return !closed_;
    }

    void inputIsOver(Error error) {
        inputOver_ = true;
        // The first error stays, so an engine's failure is not hidden by the closing of the lower
        // stream that follows.
        if (!readError_) readError_ = std::move(error);
        peerHasGone();
        decrypt({});
    }

    // Holds back the end, or an error, until the reader has taken what came before it: after data
    // and then a reset, the data is delivered first. If the reader is not ready, a later pull()
    // comes here again. An end before the handshake is done also fails the output, which could
    // never be encrypted.
    void endWhenAllIsTaken() {
        const bool allTaken = wantsInput();
        if (allTaken && !readError_) {
            inputEndTold_ = true;
            endInput();
        }
        Lock lock(mutex());
        if (readError_ && (allTaken || inputEndTold_))
            closeWith(readError_);
        else if (inputEndTold_ && !engine_.established())
            failOutput(posixError(posix::brokenPipe));
    }

    void peerHasGone() {
        peerGone_ = true;
        tellGone();
    }

    void watchForHangUp() override {
        Lock lock(mutex());
        // The peer may have gone before anyone watched, so that is told again, through post() and
        // not inside this call.
        if (peerGone_ || inputOver_) post([this] { tellGone(); });
    }

    bool sendOutput() { return lower_->write(engine_.takeOutput()); }

    // Answers how many bytes at the front of the data have left the lower stream. Take 300 KiB
    // with a lower stream that is slow: the first call encrypts 144 KiB and answers 0. After the
    // barrier the next call skips those 144 KiB, encrypts the following 144 and answers 144 KiB.
    // Encrypting the front again instead would send it twice.
    std::size_t sendSome(ByteView data) override {
        if (!engine_.established() || awaitsLower_) return 0;
        std::size_t sent = std::exchange(leaving_, 0);
        while (true) {
            const ByteView piece = data.subspan(sent, std::min(data.size() - sent, pieceSize));
            // The piece is empty when all the data was encrypted in an earlier call; then only the
            // count remains to be given.
            if (!piece.empty()) engine_.write(piece);
            if (engine_.state() == State::failed || !sendOutput()) {
                failOutput(engine_.error() ? engine_.error() : posixError(posix::brokenPipe));
                return 0;
            }
            if (!piece.empty() && lower_->unsent() > 0) {
                awaitLower(piece.size());
                return sent;
            }
            sent += piece.size();
            if (sent == data.size()) return sent;
        }
    }

    void awaitLower(std::size_t plainSize) {
        leaving_ = plainSize;
        awaitsLower_ = true;
        lower_->barrier(weakly(this, [](TlsCore& self) {
            Lock lock(self.mutex());
            // Cleared before the flush, because sendSome() answers 0 while it is set.
            self.awaitsLower_ = false;
            self.flush();
        }));
    }

    void sendEnd() override {
        // The closing message has to be in the lower stream before that one finishes its output.
        engine_.finish();
        sendOutput();
        lower_->finish();
    }

    void release() override { lower_->close(); }

    const TlsClientOptions options_;
    const std::unique_ptr<Stream> lower_;

    // Under the mutex.
    TlsEngine engine_;
    std::size_t leaving_ = 0;  // so many bytes at the front of the unsent ones are encrypted and in the lower stream
    bool awaitsLower_ = false;

    // On the queue.
    bool lowerStarted_ = false, peerGone_ = false, inputOver_ = false, inputEndTold_ = false;
    Error readError_;
    Task discarded_;
};

TlsStream::Layer layerOver(std::unique_ptr<Stream> lower, const TlsContext& context, TlsClientOptions options) {
    // The returned stream and the TlsStream beside it share this one core.
    const auto core = std::make_shared<TlsCore>(std::move(lower), context, std::move(options));
    return {StreamCore::handleFor(core), core};
}

}  // namespace

TlsStream::Layer TlsStream::accept(std::unique_ptr<Stream> lower, const TlsContext& server, Task established) {
    return layerOver(std::move(lower), server, {.established = std::move(established)});
}

TlsStream::Layer TlsStream::connect(std::unique_ptr<Stream> lower, const TlsContext& withSecret, Task established) {
    // No trust handler is given, so a certificate would be refused; a context with a secret proves
    // the peer without one.
    return layerOver(std::move(lower), withSecret, {.established = std::move(established)});
}

TlsStream::Layer TlsStream::connect(std::unique_ptr<Stream> lower, TlsClientOptions options) {
    // Made while the options are still whole, as the next line moves them away. The connection
    // keeps its own reference to the library's context, so this local one may go.
    const TlsContext context = TlsContext::client(options.versionMax);
    return layerOver(std::move(lower), context, std::move(options));
}
