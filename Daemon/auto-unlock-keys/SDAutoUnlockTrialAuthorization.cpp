#include "Daemon/auto-unlock-keys/SDAutoUnlockTrialAuthorization.h"

#include "VCMLib/VCMLib.h"
#include "keystore-client/KeyBags.h"
#include "keystore-client/RemoteSessions.h"
#include "vuvidir/Logs.h"

namespace {

// The device's own bag plays the lock, and one made for the test plays the key.
class AuthorizationTest {
public:
    explicit AuthorizationTest(ByteView password) : password_(password) {}

    ~AuthorizationTest() {
        for (const vkx::SessionHandle session : sessions_) vkx_remote_session_reset(session);
        if (hasRecord_)
            vkx_remote_session(lock_.bag, vkx::session::resetEscrow, lock_.key, lock_.signedPeer, {}, nullptr);
        if (hasTestBag_) vkx_unload_bag(key_.bag);
    }

    std::optional<Bytes> run(const std::optional<Bytes>& externalForm) {
        if (!createBag() || !createKeys() || !pair() || !createContext(externalForm)) return std::nullopt;

        auto_unlock_log.notice("Authorization Test: Starting authorization session");
        if (!exchange(vkx::session::authorization, form_, escrowSecret_)) return std::nullopt;

        auto_unlock_log.notice("Authorization Test: Session complete checking for credential");
        if (!holdsCredential()) {
            auto_unlock_log.error("Authorization Test: Credential missing");
            return std::nullopt;
        }
        const auto credential = SDVKXExternalAuthorizationRecordForm(*context_);
        if (credential)
            auto_unlock_log.notice("Authorization Test: Returning credential");
        else
            auto_unlock_log.error("Authorization Test: External form is empty");
        return credential;
    }

private:
    struct Side {
        vkx::KeyBagHandle bag;
        std::int32_t keyClass;
        SecureBytes key, signedPeer;
        vkx::SessionHandle session = kSDVKXNoSession;
    };

    static bool succeeds(vkx::Status status, std::string_view what, std::string_view call,
                         int line = __builtin_LINE()) {
        if (status)
            auto_unlock_log.error(
                "Authorization Test: Failed to %{public}s signing key, %{public}s()@%d expect:0, got:%x", what, call,
                line, status);
        return !status;
    }

    static bool refuse(std::string_view why) {
        auto_unlock_log.error(why);
        return false;
    }

    bool createBag() {
        auto_unlock_log.notice("Authorization Test: Creating keybags");
        hasTestBag_ = !vkx_create_bag(password_, 0, &key_.bag);
        return hasTestBag_ && !vkx_remote_session_reset_all();
    }

    bool createKeys() {
        auto_unlock_log.notice("Authorization Test: Creating LTKs");
        const auto create = [](Side& side) { return vkx_create_signing_key(side.bag, side.keyClass, &side.key); };
        const auto sign = [](Side& side, const Side& peer) {
            return vkx_sign_signing_key(side.bag, side.keyClass, side.key, peer.keyClass, peer.key, &side.signedPeer);
        };
        return succeeds(create(lock_), "create local", "vkx_create_signing_key") &&
               succeeds(create(key_), "create test", "vkx_create_signing_key") &&
               succeeds(sign(lock_, key_), "sign test", "vkx_sign_signing_key") &&
               succeeds(sign(key_, lock_), "sign real", "vkx_sign_signing_key");
    }

    bool pair() {
        auto_unlock_log.notice("Authorization Test: Enabling test keybag");
        hasRecord_ =
            exchange(vkx::session::createEscrow, {}, {}) && !vkx_remote_peer_setup(lock_.session, password_, nullptr);
        return hasRecord_ && !vkx_remote_peer_confirm(key_.session, &escrowSecret_);
    }

    bool createContext(const std::optional<Bytes>& externalForm) {
        auto_unlock_log.notice("Authorization Test: Creating VCM context");
        if (externalForm) {
            form_ = *externalForm;
            context_ = VCMContextCreateWithExternalForm(form_);
            return context_ || refuse("Authorization Test: Failed to create VCM context from external form");
        }
        if (VCMContextCreate(&context_)) return false;
        form_ = SDVKXExternalAuthorizationRecordForm(*context_).value_or(Bytes());
        if (form_.empty()) return refuse("Authorization Test: Failed to create external VCM form");
        return !holdsCredential() || refuse("Authorization Test: Unexpected credential in the vcmref");
    }

    bool exchange(vkx::session::Kind kind, ByteView locksSecret, ByteView keysSecret) {
        return open(lock_, kind, locksSecret) && open(key_, kind | vkx::session::originator, keysSecret) &&
               !SDVKXTestStepAll(lock_.session, key_.session);
    }

    bool open(Side& side, std::uint32_t mode, ByteView secret) {
        if (vkx_remote_session(side.bag, mode, side.key, side.signedPeer, secret, &side.session)) return false;
        sessions_.push_back(side.session);
        return true;
    }

    bool holdsCredential() const {
        return !VCMContextContainsCredentialTypeEx(context_.get(), kVCMCredentialTypeKinvaleUnlock, kVCMScopeAny);
    }

    const ByteView password_;
    Side lock_{.bag = vkx::userKeyBag, .keyClass = 11}, key_{.bag = 0, .keyClass = 9};
    bool hasTestBag_ = false, hasRecord_ = false;
    std::vector<vkx::SessionHandle> sessions_;
    SecureBytes escrowSecret_;
    VCMContextRef context_;
    Bytes form_;
};

}  // namespace

vkx::Status SDVKXTestStepAll(vkx::SessionHandle a, vkx::SessionHandle b) {
    for (SecureBytes message;; std::swap(a, b)) {
        SecureBytes reply;
        if (const vkx::Status failure = vkx_remote_session_step(b, message, &reply)) return failure;
        if (reply.empty()) return vkx::status::success;
        message = std::move(reply);
    }
}

std::optional<Bytes> SDAutoUnlockTestAuthorizationSession(std::optional<std::string_view> password,
                                                          const std::optional<Bytes>& externalForm) {
    if (password) return AuthorizationTest(asBytes(*password)).run(externalForm);
    auto_unlock_log.error(
        "Authorization Test: Password is missing from defaults. It is expected under AUTestModePassword in "
        "com.velmar.sharing");
    return std::nullopt;
}
