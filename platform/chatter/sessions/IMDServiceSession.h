#pragma once

#include "platform/chatter/IMDChat.h"
#include "platform/chatterbase/Broadcaster.h"

class IMDAccount;
class Chatterhub;

enum class LoginStatus : std::uint32_t { loggedOut = 0, waitingForNetwork = 3, loggedIn = 4 };

// An account at work. As a target it takes the operations that the daemon forwards, by their names; one that its
// service does not have is recorded in the log. It never waits, and tells what happens through the daemon's
// broadcasters. Lives on the main queue; owned by its account.
class IMDServiceSession : public kondu::Target {
public:
    IMDServiceSession(Chatterhub& hub, IMDAccount& account);

    void receive(kondu::Call call) final;

    // To log out lasts until the next `login`, also over restarts: the automatic two then do nothing.
    void login();
    void logout();
    void autoLogin();
    void autoReconnect() { autoLogin(); }
    LoginStatus loginStatus() const { return status_; }
    std::string loginStatusMessage() const;  // why it is not logged in
    void factsChanged();

    virtual std::vector<std::string> addresses() const = 0;  // the main one first
    bool isOwnAddress(std::string_view address) const;

    void refreshServiceCapabilities();
    void preWarm() { record("preWarm"); }
    void noteMessagesMarkedAsReadForChatWithGUID(const std::string&) { record("noteMessagesMarkedAsRead"); }
    Dictionary buddyProperties() const { return {}; }
    Dictionary buddyPictures() const { return {}; }

    // A chat is named by its identifier and style on this service; a receipt's is that of its stored message.
    virtual void sendMessage(IMItem, const std::string& /*identifier*/, ChatStyle) { record("sendMessage"); }
    virtual void sendAgain(const IMItem& /*stored*/, const IMDChat&) {}  // one that has become unsent again
    virtual void withdraw(const IMItem& /*stored*/) {}  // one that has failed, or has gone to another service
    virtual void withdrawDeleted() {}                   // those that are gone from the store
    virtual void storeWasSwitched() {}
    virtual void sendReceipt(Receipt, const IMItem&) { record("sendReceipt"); }
    virtual void sendDeleteCommand(const Dictionary&, const std::string& /*chatGUID*/) { record("sendDeleteCommand"); }
    virtual void updateDisplayName(const std::string& /*name*/, const std::string& /*fromName*/,
                                   const std::string& /*identifier*/, ChatStyle) {
        record("updateDisplayName");
    }

    const std::string& service() const;  // its internal name
    std::string description() const;

    IMDAccount& account;

protected:
    // The arguments of an operation. One that is missing or of another kind reads as empty.
    struct Arguments {
        const Array& values;

        const Value& operator[](std::size_t place) const;
        template <class T>
        T get(std::size_t place) const {
            return recordFields::detail::fromValue<T>((*this)[place]).value_or(T{});
        }
        std::string text(std::size_t place) const { return get<std::string>(place); }
    };
    using Operation = std::function<void(const Arguments&)>;

    void addOperation(std::string_view name, Operation operation);
    void record(std::string_view operation) const;

    virtual std::string whyOffline() const = 0;  // empty while its network is there
    virtual void loginStatusChanged() = 0;

    Chatterhub& hub_;

private:
    void addSetting(std::string_view operation, std::string_view key, ListenerMessage<2> changed);

    std::vector<std::pair<std::string_view, Operation>> operations_;
    bool wantsLogin_ = false;
    LoginStatus status_ = LoginStatus::loggedOut;
};
