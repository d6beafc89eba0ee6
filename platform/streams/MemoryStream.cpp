#include "platform/streams/MemoryStream.h"

#include "platform/streams/StreamCore.h"

namespace {

// One end of the wire. All that it says to the other travels with the wire's latency, and in order.
class MemoryCore final : public StreamCore {
public:
    MemoryCore(Engine& engine, MemoryWire::Options options)
        : engine_(engine), latency_(options.latency), room_(options.window) {}

    static void join(const std::shared_ptr<MemoryCore>& first, const std::shared_ptr<MemoryCore>& second) {
        second->mutex_ = first->mutex_;
        first->peer_ = second;
        second->peer_ = first;
    }

    void reset() {
        Lock lock(mutex());
        closeWith(posixError(posix::connectionReset));
    }

    void silence() {
        Lock lock(mutex());
        silent_ = true;
    }

    bool isOpen() {
        Lock lock(mutex());
        return !closed_;
    }

private:
    enum class Input { open, finished, reset };

    // With the mutex held, and so is the effect.
    void tellPeer(std::function<void(MemoryCore&)> effect) {
        const auto peer = peer_.lock();
        if (silent_ || !peer) return;
        if (latency_ == 0ns) return effect(*peer);
        engine_.callAt(engine_.now() + latency_, [peer, effect = std::move(effect)] {
            Lock lock(peer->mutex());
            if (!peer->silent_) effect(*peer);
        });
    }

    void wakeReader() {
        post([this] {
            pull();
            watchForHangUp();
        });
    }

    void pull() override {
        if (!wantsInput()) return;
        Lock lock(mutex());
        if (!arrived_.empty()) {
            const Bytes data = std::exchange(arrived_, {});
            tellPeer([size = data.size()](MemoryCore& peer) {
                peer.room_ += size;
                peer.flush();
            });
            if (input_ != Input::open) wakeReader();
            lock.unlock();
            offer(asText(data));
        } else if (input_ == Input::reset) {
            closeWith(posixError(posix::connectionReset));
        } else if (input_ == Input::finished) {
            lock.unlock();
            endInput();
        }
    }

    void watchForHangUp() override {
        Lock lock(mutex());
        if (input_ != Input::open) post([this] { tellGone(); });
    }

    std::size_t sendSome(ByteView data) override {
        if (peerClosed_) {
            failOutput(posixError(posix::brokenPipe));
            return 0;
        }
        const std::size_t size = std::min(data.size(), room_);
        if (size == 0) return 0;
        room_ -= size;
        tellPeer([piece = Bytes(data.data(), data.data() + size)](MemoryCore& peer) {
            append(peer.arrived_, piece);
            peer.wakeReader();
        });
        return size;
    }

    void sendEnd() override {
        tellPeer([](MemoryCore& peer) {
            peer.input_ = Input::finished;
            peer.wakeReader();
        });
    }

    void release() override {
        tellPeer([unread = !arrived_.empty()](MemoryCore& peer) {
            if (peer.input_ == Input::open) peer.input_ = unread ? Input::reset : Input::finished;
            peer.peerClosed_ = true;
            peer.flush();
            peer.wakeReader();
        });
    }

    Engine& engine_;
    const Duration latency_;
    std::weak_ptr<MemoryCore> peer_;
    std::size_t room_;  // how much more may leave
    Bytes arrived_;
    Input input_ = Input::open;
    bool peerClosed_ = false, silent_ = false;
};

struct Wire final : MemoryWire {
    void reset() override {
        silence();
        for (const auto& end : ends)
            if (const auto core = end.lock()) core->reset();
    }
    void silence() override {
        for (const auto& end : ends)
            if (const auto core = end.lock()) core->silence();
    }
    bool isOpen() override {
        for (const auto& end : ends)
            if (const auto core = end.lock(); core && core->isOpen()) return true;
        return false;
    }

    std::weak_ptr<MemoryCore> ends[2];
};

}  // namespace

MemoryWire::Ends MemoryWire::connect(Engine& engine, Options options) {
    const auto first = std::make_shared<MemoryCore>(engine, options),
               second = std::make_shared<MemoryCore>(engine, options);
    MemoryCore::join(first, second);
    const auto wire = std::make_shared<Wire>();
    wire->ends[0] = first;
    wire->ends[1] = second;
    return {StreamCore::handleFor(first), StreamCore::handleFor(second), wire};
}
