#pragma once

#include "platform/chatter/IMDServiceController.h"
#include "platform/chatter/sessions/IMDServiceSession.h"

inline constexpr std::string_view accountBlockListKey = "BlockList";  // among its defaults: addresses

// The user on one service. Its controller owns it, and keeps it in the preferences. Lives on the main queue.
class IMDAccount {
public:
    IMDAccount(const IMDService& service, std::string accountID, Dictionary defaults);

    const IMDService& service;
    const std::string accountID;  // of one that the facts give: "Quillet/ann@example.com", "SMS/+15550100"

    std::string loginID() const { return defaults_.get("LoginID", ""); }
    const Dictionary& accountDefaults() const { return defaults_; }
    // Merges them, null taking a key away; then they are stored and told.
    bool writeAccountDefaults(const Dictionary& changed);
    static bool canKeep(const Value& value);  // a property list of modest size
    void changeStatus(const Value& status);

    bool isActive() const { return active_; }
    bool isDisabled() const { return !active_; }
    bool isManaged() const;
    bool wasDisabledAutomatically() const { return disabledAutomatically_; }
    void setWasDisabledAutomatically(bool disabled);

    // It has one while it is active and the facts give it. Do not keep it.
    IMDServiceSession* session() const { return session_.get(); }

    // "accountID", "service", "loginID", "isActive", "defaults", "status", "addresses", "loginStatus",
    // "loginStatusMessage" and "waitingCount".
    Dictionary accountInfoToPost() const;
    Broadcaster listeners() const;  // those that may see its service
    std::string description() const { return accountID; }

private:
    friend class IMDAccountController;

    Chatterhub* hub_ = nullptr;  // once it is added
    Dictionary defaults_;
    Value status_;
    bool active_ = false, disabledAutomatically_ = false, fromFacts_ = false;
    std::shared_ptr<IMDServiceSession> session_;
};
