/*
 * Connects a program to courierd and passes pushes and tokens to its delegate. A connection is
 * opened once there is a delegate, the courier's notify state is set and no pause is running;
 * Receiver then hands incoming pushes on. Enabled topics do not use the connection: they go into a
 * settings file, followed by a notification. Tokens are computed on the device.
 */
#include "platform/push/PXSConnection.h"

#include "platform/crypto/Digest.h"
#include "platform/ether/CourierState.h"
#include "platform/kondu/Connection.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/push/PushProtocol.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"

namespace {

constexpr Log pushLog{"push"};
constexpr Duration pauseAfterLoss = 1s, pauseAfterDiskFailure = 10s;

}  // namespace

// Its connection is invalidated before the owner or the delegate goes, and no call comes after that.
class PXSConnection::Receiver final : public push::CourierPushClient {
public:
    explicit Receiver(PXSConnection& owner) : owner_(owner) {}

    void receive(std::string topic, Dictionary userInfo, kondu::Reply<Error> handled) override {
        owner_.delegate_->didReceiveIncomingMessage(owner_, {std::move(topic), std::move(userInfo)});
        // Answered after the delegate has returned. By then the delegate may have destroyed the
        // owner, so owner_ must not be used below that call.
        handled({});
    }

private:
    PXSConnection& owner_;
};

// The observers run from construction on, but without a delegate the functions they call tell and
// connect nothing. They and the timers take queue_, as the parameter has been moved from.
PXSConnection::PXSConnection(std::string_view environment, std::string_view namedDelegatePort,
                             std::shared_ptr<Queue> queue)
    : environment(environment),
      namedDelegatePort(namedDelegatePort),
      queue_(std::move(queue)),
      pause_(queue_, [this] { connectIfDue(); }),
      storing_(queue_, [this] { setEnabledTopics(std::vector(unstoredTopics_)); }),
      accountChanges_(NotifyName(facts::accountChangedName).observe(queue_, [this] { lookAtAccount(); })),
      courierChanges_(NotifyName(ether::courierStaysName).observe(queue_, [this] { connectIfDue(); })) {}

PXSConnection::~PXSConnection() { disconnect(); }

void PXSConnection::setDelegate(PXSConnectionDelegate* delegate) {
    queue_->assertCurrent();
    delegate_ = delegate;
    // A new delegate is told the token even if the one before it was. An open connection is kept
    // and serves the new delegate.
    toldToken_ = false;
    if (!delegate) return disconnect();
    queue_->async(lifetime_.guard([this] { lookAtAccount(); }));
    connectIfDue();
}

void PXSConnection::setEnabledTopics(const std::vector<std::string>& topics) {
    // Comes before the comparison: otherwise a pending retry could later overwrite the newer list
    // with an older one.
    storing_.cancel();
    if (topics == enabledTopics()) return;
    const auto stored =
        push::enabledTopicsFile(Device::current()).set(namedDelegatePort, topics.empty() ? Value() : toArray(topics));
    if (!stored) {
        pushLog.error("The enabled topics cannot be stored: %{public}@", stored.error());
        unstoredTopics_ = topics;
        return storing_.arm(pauseAfterDiskFailure);
    }
    NotifyName(push::topicsChangedName).post();
}

std::vector<std::string> PXSConnection::enabledTopics() const {
    return textsIn(push::enabledTopicsFile(Device::current()).read().at(namedDelegatePort));
}

// Depends on device, environment and topic but not on the account, so another sign-in gives the
// same token. The public token is that of the empty topic.
std::string PXSConnection::tokenFor(std::string_view topic) const {
    return toHex(sha256(Facts().get(facts::deviceID) + "\n" + environment + "\n" + std::string(topic)));
}

std::optional<std::string> PXSConnection::publicToken() const {
    if (Facts().get(facts::accountName).empty()) return std::nullopt;
    return tokenFor({});
}

void PXSConnection::requestTokenForTopic(std::string topic) {
    queue_->async(lifetime_.guard([this, topic = std::move(topic)] {
        if (delegate_) delegate_->didReceiveToken(*this, tokenFor(topic), topic);
    }));
}

void PXSConnection::lookAtAccount() {
    const std::optional<std::string> token = delegate_ ? publicToken() : std::nullopt;
    // The exchange comes first so that it also runs on sign-out: that resets toldToken_, and the
    // next sign-in is told again. A further notice while signed in stays silent.
    if (!std::exchange(toldToken_, token.has_value()) && token) delegate_->didReceivePublicToken(*this, *token);
}

void PXSConnection::connectIfDue() {
    if (connection_ || !delegate_ || pause_.armed() || !NotifyName(ether::courierStaysName).state()) return;
    connection_ = kondu::Connection::toService(std::string(push::serviceName), queue_);
    connection_->exportObject<push::CourierPushClient>(std::make_shared<Receiver>(*this));
    connection_->interrupted = lifetime_.guard([this] {
        // Reconnecting waits for the timer; while it is armed, connectIfDue() turns away the other
        // triggers too.
        disconnect();
        pause_.arm(pauseAfterLoss);
    });
    // Comes last, so that the receiver and the interruption handler are in place before a push can
    // arrive.
    connection_->remote<push::CourierPush>()->listen(namedDelegatePort);
}

void PXSConnection::disconnect() {
    // The field is emptied before invalidate(), while the local pointer keeps the connection
    // alive. A second call finds null and does nothing.
    if (const auto connection = std::exchange(connection_, nullptr)) connection->invalidate();
}
