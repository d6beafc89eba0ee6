#pragma once

#include <map>

#include "Daemon/setup-agents/CardSlot.h"
#include "platform/queues/Timer.h"
#include "vuvidir/RemoteRequests.h"
#include "vuvidir/SFRemoteAutoFillSession.h"

// Joins the one granting session to the user interfaces that serve it: the helpers of the opened notification, and
// the picker card with its own. Lives on the client service's queue; owned by the auto-fill agent.
class GrantingDesk {
public:
    using Helper = std::uint64_t;  // a later one is greater

    explicit GrantingDesk(std::shared_ptr<Queue> queue);

    std::function<void(const Uuid& device)> granted;
    Task sessionStopped;

    Helper helperStart(std::shared_ptr<SFKonduInterface> client);
    void helperStop(Helper helper);
    void userNotificationDidActivate(Helper helper, const std::optional<Uuid>& device);
    void userNotificationDidDismiss(Helper helper, const Uuid& device);
    void tryPIN(Helper helper, std::string pin);
    void didPickUsername(Helper helper, std::string username, std::string password, Error error);

    // The completion hears every pick of the card's helpers; kSFStatusUnknown if there can be no card; and
    // kSFStatusCancelled when the card and its helpers have gone without a pick.
    void passwordPickerStart(const SFAutoFillContext& context, SFCredentialsHandler completion);
    void takePickerDown();

    bool pickerIsShowing() const { return card_.showing(); }
    std::optional<Uuid> peer() const;

private:
    struct Granting {
        SFRemoteAutoFillSession exchange;
        Helper opener = 0;
        bool pairingFinished = false;
    };
    struct PickerRequest {
        SFCredentialsHandler credentialsHandler;
        Helper lastHelperBefore = 0;  // those up to it may belong to an earlier card
        bool isOfSession = false;     // of the one that runs
        bool answered = false;
    };

    bool recognizes(Helper helper, std::string_view message) const;
    void sessionStart(Uuid device, Helper opener);
    void reopenIfLost(const Error& error);
    void sessionStop(const Error& error = {});
    void pairingFinished();
    void cancelIfAbandoned();

    const std::shared_ptr<Queue> queue_;
    std::map<Helper, std::shared_ptr<SFKonduInterface>> helpers_;
    Helper lastHelper_ = 0;
    std::unique_ptr<Granting> grantingSession_;
    std::optional<Timer> reopening_;  // the peer was out of reach while its PIN was awaited
    std::optional<PickerRequest> request_;
    CardSlot card_;
};
