/*
 * Lets a test play the watch step by step, with the real key store but without the session manager
 * that would answer by itself. A helper object inside the restarted conveyd opens and keeps each
 * frame from the desk, while a second program owns the peer radio. An attempt has to be begun
 * first, since replies take their session ID from its opening. After that info() makes the key
 * session, token() steps it with the desk's response, and the ranging key is drawn from the same
 * session.
 */
#include "tests/auto-unlock/ScriptedWatch.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockEncryptedEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"
#include "Daemon/auto-unlock/Ranging.h"
#include "Daemon/nearby/LinkNotifications.h"
#include "Daemon/nearby/OwnAdvertisements.h"

// Lives inside conveyd, so that the shared key manager and the notifications it uses are that
// program's.
struct ScriptedWatch::Inside {
    // No session manager runs here to turn the unlock advertising on, so this does it.
    Inside() { SDNearbyAgent::sharedNearbyAgent()->unlockUpdateAdvertising(unlockAdvertiseEnabled, 0x3F); }

    void received(const Notification& notification) {
        const auto sender = bleDeviceIn(notification, SDNearbyAgentNotificationInfoKeyBLEDevice);
        const Bytes data = notification.userInfo.get(SDNearbyAgentNotificationInfoKeyBLEData, Bytes());
        // The envelope is opened with the keys held for the sender. The result is dereferenced, so
        // each frame from the desk must be readable.
        heard.push_back(envelope::readFromBLE(data, sender->identifier, *keys)->plain);
    }

    const std::shared_ptr<SDAutoUnlockVKXManager> keys = SDAutoUnlockVKXManager::sharedManager();
    std::vector<SDAutoUnlockSessionWrapper> heard;
    std::shared_ptr<SDAutoUnlockVKXSession> session;
    // Declared last, so that the keys and the list exist before a frame can arrive, and the
    // subscription ends before they go.
    const Subscription frames = NotificationCenter::current()->observe(SDNearbyAgentNotificationUnlockBLEDataReceived,
                                                                       std::bind_front(&Inside::received, this));
};

ScriptedWatch::ScriptedWatch(UnlockHome& home)
    : home_(home), conveyd_(home.conveydOf(home.watch)), radioProgram_(home.watch.client()) {
    // The name must be in the set before the restart, because the choice of rows is made from it
    // when the program starts.
    home.withoutSessionManager.insert(home.watch.name);
    home.restartConveyd(home.watch);
    // The program owns the object; this pointer holds until conveyd is restarted.
    inside_ = conveyd_.keep(conveyd_.run([] { return std::make_unique<Inside>(); })).get();
    // An empty place for now. beginAttempt() fills it from within the radio's program.
    radio_ = &radioProgram_.keep(std::unique_ptr<wifi::PeerRadio>());
    home.world.settle();
}

ScriptedWatch::~ScriptedWatch() {
    radioProgram_.kill();
    // Cleared before the restart, or conveyd would come back without its session manager again.
    home_.withoutSessionManager.clear();
    home_.restartConveyd(home_.watch);
}

void ScriptedWatch::beginAttempt(AttemptType type) {
    type_ = type;
    // Each attempt gets a new radio, which replaces the one before along with its link and its
    // ranging.
    radioProgram_.run([&] { *radio_ = wifi::PeerRadio::make(Program::current().mainQueue); });
    home_.world.settle();
    // Forgets earlier frames just before the attempt, so last() cannot return one from a previous
    // attempt.
    inside_->heard.clear();
    home_.beginAttempt(type);
    CHECK(last(SDAutoUnlockMessageTypeZPLKInfo));
}

std::optional<SDAutoUnlockSessionWrapper> ScriptedWatch::last(SDAutoUnlockMessageType type) const {
    // Searched from the back, so the newest of several frames with this type wins.
    const auto found = std::find_if(inside_->heard.rbegin(), inside_->heard.rend(),
                                    [&](const auto& wrapper) { return wrapper.messageType == type; });
    return found == inside_->heard.rend() ? std::nullopt : std::optional(*found);
}

SDAutoUnlockZPLKInfo ScriptedWatch::info() {
    return conveyd_.run([&] {
        const std::string lock = home_.idOf(home_.desk);
        // Each call replaces the key session, so a second info() makes an earlier first step
        // useless for token().
        inside_->session = type_ == AttemptType::unlock
                               ? inside_->keys->sessions.vkxAuthSessionForDeviceID(lock, true, true)
                               : inside_->keys->sessions.vkxAuthorizationSessionForDeviceID(lock, true);
        SDAutoUnlockZPLKInfo info;
        info.version = 3;
        info.zplkInfo = SDAutoUnlockZPLKInfoDataForDictionary(wifi::linkInformation(Facts()));
        info.useToken = false;
        info.keyData = inside_->session->stepSessionWithData();
        info.supportsConfirmationACK = true;
        return info;
    });
}

SDUnlockSessionAuthToken ScriptedWatch::token() {
    // Throws when the desk has not yet sent its key exchange response.
    const Bytes response = last(SDAutoUnlockMessageTypeSessionKeyExchangeResponse).value().payload.value();
    SDUnlockSessionAuthToken token;
    token.authToken = conveyd_.run([&] {
        return inside_->session->stepSessionWithData(
            proto::decodeOrEmpty<SDUnlockSessionKeyExchangeResponse>(response).key.value());
    });
    return token;
}

void ScriptedWatch::startLink() {
    radioProgram_.run([&] {
        (*radio_)->ZPLKDeviceStartNetwork({{kZPLKMacAddressKey, wifi::linkAddressOf(home_.idOf(home_.desk))}},
                                          {.started = [](auto, int) {}, .lost = [](int) {}});
    });
    home_.world.settle();
}

void ScriptedWatch::answerRanging() {
    // Its key store is not asked on the main queue, which may be standing still.
    std::optional<SecureBytes> key;
    // A queue made for this call does the work, and sync() waits for it, so the key is there
    // before the radio needs it.
    conveyd_.program().makeQueue("script")->sync([&] { key = inside_->session->generateSessionToken(); });
    radioProgram_.run(
        [&] { (*radio_)->startAnsweringPeers(rangingPeerWithKey(wifi::linkAddressOf(home_.idOf(home_.desk)), key)); });
    home_.world.settle();
}

SDAutoUnlockSessionWrapper ScriptedWatch::plain(SDAutoUnlockMessageType type, const proto::Record& message) const {
    // The session ID comes from the desk's opening in this attempt.
    return envelope::forBLE(type, *envelope::uuidIn(last(SDAutoUnlockMessageTypeZPLKInfo)->sessionID), message.data());
}

Bytes ScriptedWatch::encrypted(const SDAutoUnlockSessionWrapper& wrapper) {
    return conveyd_.run([&] { return envelope::encrypted(wrapper, home_.idOf(home_.desk), *inside_->keys)->data(); });
}

void ScriptedWatch::sendBytes(const Bytes& frame) {
    home_.withAgent(home_.watch, [&](SDNearbyAgent& agent) {
        // The result of sending is dropped, so a test judges by what the desk does with the bytes.
        agent.sendUnlockData(frame, {.identifier = home_.bluetoothIDOf(home_.desk)}, [](const Error&) {});
    });
}
