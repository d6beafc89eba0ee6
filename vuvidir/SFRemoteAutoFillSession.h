#pragma once

#include "vuvidir/SFService.h"
#include "vuvidir/SFSession.h"

inline constexpr std::string_view SFServiceIdentifierRemoteAutoFill = "com.velmar.sharing.RemoteAutoFill";

// A TV box is offered a password while an accessory of one of these models lies beside the phone.
inline constexpr std::string_view SFTVRemoteModels[] = {"VexaRemote1,1", "VexaRemote1,2"};

// What a device wants a password for. All of it is that device's own word.
struct SFAutoFillContext {
    std::optional<std::string> urlString, bundleID, localizedAppName, unlocalizedAppName;
    std::optional<std::vector<std::string>> associatedDomains;

    // The keys are also those of the picker card.
    static void fields(auto& context, auto field) {
        field("urlStr", context.urlString);
        field("bundleID", context.bundleID);
        field("localizedAppName", context.localizedAppName);
        field("unlocalizedAppName", context.unlocalizedAppName);
        field("associatedDomains", context.associatedDomains);
    }
};

// With an error the texts are empty; kSFStatusCancelled: the user has picked nothing.
using SFCredentialsHandler = std::function<void(std::string username, std::string password, Error error)>;

// Gives a password to a device that asks for one. Needs kSFEntitlementSession. It pairs by PIN, unless an earlier
// pairing proves the peer; tells that the pairing has finished; and asks for the picker.
class SFRemoteAutoFillSession final : public SFNearbyClient {
public:
    SFDevice peerDevice;  // only its identifier counts

    std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForPINHandler;  // see SFPINFlags
    Task pairingFinishedHandler;
    // The answer is for any queue, and only the first one counts.
    std::function<void(const SFAutoFillContext&, SFCredentialsHandler answer)> promptForPickerHandler;
    // Once, and last. Without an error the peer has confirmed the password. Else the answer's own error, such as
    // kSFStatusCancelled; kSFStatusPeerCancelled; or why the peer was lost.
    Completion completedHandler;

    void activate();
    void tryPIN(std::string pin) { session_.tryPIN(std::move(pin)); }

private:
    void paired();
    void promptForPicker(const Dictionary& context);
    void answer(std::string username, std::string password, Error error);
    void complete(const Error& error);
    void stopped() override { session_.invalidate(); }

    SFSession session_;
    std::optional<Error> answered_;
};

// The asking end. It advertises its need, pairs with whoever knows the PIN that it shows, and takes one password from
// a proven session. From then on it advertises that it needs nothing.
class SFRemoteAutoFillService final : public SFNearbyClient {
public:
    SFAutoFillContext context;
    std::uint32_t promptFlags = 0;  // the lower bits of each prompt for the PIN

    std::function<void(const std::string& pin)> showPINHandler;
    Task hidePINHandler;
    SFCredentialsHandler credentialsHandler;  // after an error it goes on asking

    void activateWithCompletion(Completion completion);
    void setAsking(bool asking);  // false: those who are answering hear kSFStatusPeerCancelled

private:
    void received(const SFSessionInfo& session, const Dictionary& header, const Dictionary& object,
                  const SFService::ObjectResponder& respond);
    void stopped() override { service_.invalidate(); }

    SFService service_;
    std::vector<std::uint64_t> unanswered_;  // sessions
    bool asking_ = false;
};
