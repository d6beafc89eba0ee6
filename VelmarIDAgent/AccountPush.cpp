#include "VelmarIDAgent/AccountPush.h"

#include "Daemon/status/AccountLog.h"
#include "vuvidir/Queues.h"

namespace {
constexpr std::string_view pushTopic = "com.velmar.krdsauthagent", pushPort = "com.velmar.conveyd.account-push";
constexpr std::size_t loggedTokenLength = 6;
// The token is only for the log, and its digest, the program's first, would take a fifth of conveyd's start.
constexpr Duration tokenDelay = 5s;
}  // namespace

AccountPush::AccountPush(std::function<void(const std::string& topic)> received)
    : received_(std::move(received)),
      tokenRequest_(SFMainQueue(), [this] { pushConnection_->requestTokenForTopic(std::string(pushTopic)); }) {}

void AccountPush::ensurePushStarted(const std::string& environment) {
    if (pushConnection_) return;
    pushConnection_.emplace(environment, pushPort, SFMainQueue());
    pushConnection_->setDelegate(this);
    pushConnection_->setEnabledTopics({std::string(pushTopic)});
    tokenRequest_.arm(tokenDelay);
    account_log.info("Started push agent with environment %{public}@", pushConnection_->environment);
}

void AccountPush::ensurePushStopped() {
    if (!pushConnection_) return;
    tokenRequest_.cancel();
    pushConnection_.reset();
    account_log.info("Invalidated push agent");
}

void AccountPush::didReceivePublicToken(PXSConnection&, const std::string& token) {
    account_log.info("Received public push token '%@...'", token.substr(0, loggedTokenLength));
}

void AccountPush::didReceiveToken(PXSConnection&, const std::string& token, const std::string& topic) {
    account_log.info("Received push token '%@...', topic '%{public}@', identifier '(null)'",
                     token.substr(0, loggedTokenLength), topic);
}

void AccountPush::didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) {
    received_(message.topic);
}
