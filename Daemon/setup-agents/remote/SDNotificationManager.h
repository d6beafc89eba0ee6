#pragma once

#include <map>
#include <mutex>
#include <set>

#include "platform/usernotes/UserNotificationCenter.h"
#include "vuvidir/SFRemoteTextPayload.h"
#include "vuvidir/nearby/SFDevice.h"

// The notifications that offer a TV box a keyboard or a password: one for each device, so that one of the other kind
// takes its place. Its functions are for any queue and wait for nothing: the records change at once, and the screen
// follows on the manager's own queue. It lives as long as the program.
class SDNotificationManager final : public std::enable_shared_from_this<SDNotificationManager>,
                                    private UserNotificationCenterDelegate {
public:
    static std::shared_ptr<SDNotificationManager> sharedManager();

    SDNotificationManager();
    void activate();  // the first call takes down what an earlier conveyd has left

    void tvKeyboardPostIfNeeded(const SFDevice& device);
    void tvKeyboardUpdate(const SFDevice& device, const SFRemoteTextSessionInfo& info);
    void tvKeyboardUpdate(const SFDevice& device, const Dictionary& rtiData);
    void tvKeyboardRemove(const SFDevice& device) { remove(Kind::keyboard, device.identifier); }

    void tvAutoFillPostIfNeeded(const SFDevice& device);
    void tvAutoFillRemove(const SFDevice& device) { remove(Kind::autoFill, device.identifier); }
    void tvAutoFillRemoveAll();
    std::set<Uuid> activeTVAutoFillPrompts() const;

    std::string description() const;

private:
    enum class Kind { keyboard, autoFill };
    struct Prompt {
        Kind kind;
        NotificationContent content;
    };

    void post(Kind kind, const SFDevice& device, std::string_view bodyKey, std::string_view subtitleKey);
    bool update(const Uuid& device, const TextFieldTraits& traits, std::string_view source);
    void remove(Kind kind, const Uuid& device);
    std::optional<Kind> forget(const NotificationRequest& request);
    void onQueue(std::function<void(SDNotificationManager&)> task);

    // On its queue
    void add(const NotificationRequest& request);
    UserNotificationCenter& center();
    void didReceiveResponse(const NotificationResponse& response) override;

    const std::shared_ptr<Queue> queue_;
    std::optional<UserNotificationCenter> center_;
    bool activated_ = false, triggeredDevices_ = false;

    mutable std::mutex mutex_;
    std::map<Uuid, Prompt> prompts_;
};
