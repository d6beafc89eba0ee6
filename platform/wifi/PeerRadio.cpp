/*
 * Runs a peer-to-peer link, and measurements over it, through one channel of the ranging service.
 * Starting opens the channel and sends Start; Up makes it a link, and Down or a loss ends it. A
 * measurement sends its question again and again until an answer carries the right proof or the
 * time is up. In the other direction, questions are answered only for the peer given to
 * startAnsweringPeers(). The timers and the channel use the one queue.
 */
#include "platform/wifi/PeerRadio.h"

#include "platform/crypto/Ciphers.h"
#include "platform/ether/Client.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Timer.h"
#include "platform/settings/Facts.h"
#include "platform/wifi/LinkInformation.h"
#include "platform/wifi/RangingMessages.h"

namespace wifi {
namespace {

namespace ranging = ether::ranging;

constexpr Duration pauseBetweenQuestions = 250ms;

// Brings both forms of a peer to one. A missing address or key becomes an empty one, which
// isLinkedWith() never accepts, so such a measurement runs into its time-out.
SecurePeer securePeerOf(const RangingPeer& peer) {
    if (const auto* secure = std::get_if<SecurePeer>(&peer)) return *secure;
    const Dictionary& entries = std::get<Dictionary>(peer);
    const Bytes* key = entries.find<Bytes>(kRangingKeyKey);
    return {entries.get(kRangingStationMacKey, Bytes()), key ? secureCopy(*key) : SecureBytes()};
}

class EtherPeerRadio final : public PeerRadio {
public:
    explicit EtherPeerRadio(std::shared_ptr<Queue> queue)
        : queue_(std::move(queue)),
          device_(queue_->program.device),
          nextQuestion_(queue_, [this] { ask(); }),
          timeout_(queue_, [this] { finishMeasuring(posixError(posix::timedOut)); }) {}

    int ZPLKDeviceStartNetwork(const Dictionary& linkInfo, LinkHandlers handlers) override {
        queue_->assertCurrent();
        const Bytes peerAddress = linkInfo.get(kZPLKMacAddressKey, Bytes());
        if (channel_) return posix::busy;
        // A missing address was read as empty and fails here too.
        if (peerAddress.size() != linkAddressSize) return posix::invalidArgument;
        if (!linkInformation(Facts(device_))) return posix::networkDown;
        handlers_ = std::move(handlers);
        channel_.emplace(
            ether::ServiceID::ranging, queue_,
            ether::Client::Handlers{.connected = [this, peerAddress] { channel_->send(ranging::Start{peerAddress}); },
                                    .received = [this](const ether::Frame& frame) { received(frame); },
                                    .lost =
                                        [this](const Error&) {
                                            // Before the link is up a loss ends nothing: the start
                                            // stays pending, and Start is sent when the channel
                                            // connects.
                                            if (link_) end(posix::connectionReset);
                                        }});
        return 0;
    }

    int ZPLKDeviceStopNetwork(Network, std::function<void(int)> stopped) override {
        queue_->assertCurrent();
        // A stop calls neither started nor lost, and a running measurement is dropped without its
        // completion. `stopped` comes in a later task, after this call has returned.
        close();
        takeMeasuring();
        queue_->async([stopped = std::move(stopped)] { stopped(0); });
        return 0;
    }

    void startAnsweringPeers(const RangingPeer& peer) override { answered_ = securePeerOf(peer); }
    void stopAnsweringPeers() override { answered_.reset(); }

    void measurePeers(const RangingPeer& peer, Duration timeout, RangingCompletion completion) override {
        queue_->assertCurrent();
        // The questions of one measurement share this challenge, so a late answer to an earlier
        // question still fits, while one to another measurement does not.
        measuring_ = {securePeerOf(peer), std::holds_alternative<Dictionary>(peer),
                      device_.random.bytes(ranging::challengeSize), std::move(completion)};
        timeout_.arm(timeout);
        ask();
    }

private:
    struct Measuring {
        SecurePeer peer;
        // The peer came as a Dictionary, so the result goes back as one.
        bool inDriversForm;
        Bytes challenge;
        RangingCompletion completion;
    };

    bool isLinkedWith(const SecurePeer& peer) const {
        // The link names its peer by identifier, from which the address is derived for the
        // comparison. An empty key is no match, since a proof under it would show nothing.
        return link_ && linkAddressOf(link_->peer) == peer.macAddress && !peer.secureRangingKey.empty();
    }

    void received(const ether::Frame& frame) {
        if (const auto up = frame.as<ranging::Up>(); up && !link_) {
            link_ = up;
            // Emptying handlers_.started marks the start as answered; end() relies on that to tell
            // a failed start from a lost link.
            std::exchange(handlers_.started, nullptr)(++lastNetwork_, 0);
        } else if (const auto down = frame.as<ranging::Down>()) {
            end(down->code);
        } else if (const auto question = frame.as<ranging::Question>()) {
            if (answered_ && isLinkedWith(*answered_))
                channel_->send(ranging::Answer{
                    // The asker's identifier goes first. If A asks B, B passes its peer A and then
                    // itself, and judge() on A passes itself and then its peer B, so both compute
                    // the proof over A, B.
                    ranging::proofOf(answered_->secureRangingKey, question->challenge, link_->peer, link_->self)});
        } else if (const auto answer = frame.as<ranging::Answer>()) {
            judge(*answer);
        }
    }

    void ask() {
        // Without a fitting link nothing is sent, but the timer runs on, so a measurement may
        // begin before the link is up.
        if (isLinkedWith(measuring_->peer)) channel_->send(ranging::Question{measuring_->challenge});
        nextQuestion_.arm(pauseBetweenQuestions);
    }

    void judge(const ranging::Answer& answer) {
        // As questions are repeated, a further answer can arrive when the measurement is already
        // over.
        if (!measuring_ || !isLinkedWith(measuring_->peer)) return;
        const SecurePeer& peer = measuring_->peer;
        const Bytes expected = ranging::proofOf(peer.secureRangingKey, measuring_->challenge, link_->self, link_->peer);
        // A wrong proof is passed over rather than reported, so it cannot cut short a measurement
        // that may still succeed.
        if (!ciphers::equalInConstantTime(answer.proof, expected)) return;

        // The comparison is strict: a distance of exactly unlockMetresMax does not count as within
        // it.
        RangingResult result =
            Measurement{peer.macAddress, answer.metres, answer.metres < Measurement::unlockMetresMax};
        if (measuring_->inDriversForm)
            result = Dictionary{
                {kRangingStationMacKey, peer.macAddress}, {kRangingStatusKey, 0}, {kRangingDistanceKey, answer.metres}};
        finishMeasuring(RangingResults{result});
    }

    // The timers are stopped and measuring_ is empty before the completion runs, so it may start
    // the next measurement itself.
    void finishMeasuring(Result<RangingResults> results) { takeMeasuring()->completion(std::move(results)); }

    std::optional<Measuring> takeMeasuring() {
        nextQuestion_.cancel();
        timeout_.cancel();
        return std::exchange(measuring_, std::nullopt);
    }

    void end(int error) {
        // The state is cleared first and the handlers are kept in a local, so that a handler can
        // start a new link without getting busy.
        const LinkHandlers handlers = close();
        // Still set, it means that Up never came: the start is answered with noNetwork and the
        // error.
        if (handlers.started)
            handlers.started(noNetwork, error);
        else
            handlers.lost(error);
    }

    LinkHandlers close() {
        channel_.reset();
        link_.reset();
        return std::exchange(handlers_, {});
    }

    const std::shared_ptr<Queue> queue_;
    Device& device_;
    LinkHandlers handlers_;
    std::optional<ether::Client> channel_;  // from the start on
    std::optional<ranging::Up> link_;       // while it is up
    Network lastNetwork_ = noNetwork;
    std::optional<SecurePeer> answered_;
    std::optional<Measuring> measuring_;
    Timer nextQuestion_, timeout_;
};

}  // namespace

std::unique_ptr<PeerRadio> PeerRadio::make(std::shared_ptr<Queue> queue) {
    return std::make_unique<EtherPeerRadio>(std::move(queue));
}

}  // namespace wifi
