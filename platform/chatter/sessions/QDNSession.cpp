#include "platform/chatter/sessions/QDNSession.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/ether/DeviceInfo.h"
#include "platform/queues/Program.h"
#include "platform/settings/Facts.h"

namespace {
constexpr Duration pauseWhileFull = 60s, pauseWhileAccountChanges = 1s;
}

QDNSession::QDNSession(Chatterhub& hub, IMDAccount& account, std::string_view topic)
    : IMDServiceSession(hub, account), qdn_(topic) {}

std::vector<std::string> QDNSession::addresses() const {
    const Facts facts = Facts(hub_.program.device).snapshot();
    if (account.service.accountIDGivenBy(facts) != account.accountID) return {};
    return account.service.usesSIM() ? std::vector{account.service.loginGivenBy(facts)} : ether::addressesOf(facts);
}

std::string QDNSession::addressForNewChatWith(const std::string& handle) const {
    const std::vector<std::string> own = addresses();
    const std::string number = ether::DeviceInfo::of(hub_.program.device).phoneNumber;
    if (handle.starts_with('+') && std::ranges::count(own, number)) return number;
    return own.empty() ? "" : own.front();
}

std::string QDNSession::whyOffline() const {
    const ether::DeviceInfo device = ether::DeviceInfo::of(hub_.program.device);
    if (device.airplaneMode) return "this device is in airplane mode";
    return account.service.usesSIM() || device.hasNetwork() ? "" : "this device has no network";
}

void QDNSession::loginStatusChanged() {
    const bool listens = loginStatus() != LoginStatus::loggedOut;
    if (std::exchange(isListening_, listens) == listens) return;
    listens ? qdn_.addDelegate(*this, hub_.program.mainQueue) : qdn_.removeDelegate(*this);
}

Result<std::string> QDNSession::post(const Dictionary& message, const std::string& to, const std::string& from,
                                     Dictionary options) {
    // QDN would take these for a device, and pass over the question whose it is.
    if (to.starts_with(qdn::devicePrefix) || to == QDNDefaultPairedDevice)
        return QDNError(QDNRefusal::unknownDestination);
    options[QDNSendMessageOptionFromIDKey] = from;
    Result<std::string> posted = qdn_.sendMessage(message, {to}, 0, options);
    if (!posted) chatter_log.warning("%{public}s could not post to %@: %{public}@", service(), to, posted.error());
    return posted;
}

void QDNSession::incomingMessage(QDNService& qdn, const Account&, const Dictionary& message, const std::string& fromID,
                                 const QDNMessageContext& context) {
    if (addresses().empty()) {
        hub_.reportInconsistency();
        return qdn.notNow(pauseWhileAccountChanges);
    }
    const Incoming incoming{message, ether::plainAddress(fromID), ether::plainAddress(context.toID),
                            context.serverReceivedTime, context.receivedTime};
    // One to a device has no sender that the neighbourhood vouches for; one to another address is an earlier account's.
    const bool isForUser = !incoming.to.empty() && (account.service.usesSIM() || isOwnAddress(incoming.to));
    if (!(isForUser ? take(incoming) : dropAsMalformed(incoming))) qdn.notNow(pauseWhileFull);
}

Result<void> QDNSession::dropAsMalformed(const Incoming& incoming) const {
    warning_log.warning("Dropping what %@ has sent on %{public}s: it makes no sense, or is not theirs to say",
                        incoming.from, service());
    return {};
}
