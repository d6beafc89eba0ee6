#include "messaging/parleyd/standins/IMDOneTimeCodeManager.h"

#include "platform/chatterbase/IMDaemonProtocol.h"
#include "platform/queues/Program.h"

namespace {
constexpr std::size_t oneTimeCodesMax = 32;
}

IMDOneTimeCodeManager& IMDOneTimeCodeManager::sharedInstance() {
    return *Program::current().shared<IMDOneTimeCodeManager>();
}

void IMDOneTimeCodeManager::startTrackingCode(const Value& code) {
    const Dictionary* fields = code.as<Dictionary>();
    if (!fields) return;
    if (const auto* guid = fields->find<std::string>("guid")) forget(*guid);
    if (codes_.size() == oneTimeCodesMax) codes_.pop_front();
    codes_.push_back(*fields);
    broadcastCodeStatusToClients();
}

void IMDOneTimeCodeManager::consumeCodeWithGuid(const std::string& guid) {
    forget(guid);
    broadcastCodeStatusToClients();
}

void IMDOneTimeCodeManager::broadcastCodeStatusToClients() const {
    sharedDaemon()
        .broadcasterForListenersWithCapabilities(kCHBListenerCapOneTimeCode)
        .send("oneTimeCodesDidChange:", Array(codes_.begin(), codes_.end()));
}

void IMDOneTimeCodeManager::forget(const std::string& guid) {
    std::erase_if(codes_, [&](const Dictionary& code) { return code.at("guid") == guid; });
}
