#pragma once

#include "platform/settings/Facts.h"

struct Account {
    std::string username;
    std::string identifier;                   // in the directory
    std::string altQSID;                      // the alternate directory identifier; empty: none
    std::vector<std::string> emailAddresses;  // the primary one first
    std::vector<std::string> phoneNumbers;
    bool managed = false;
    std::string firstName;        // of its owner
    std::int64_t signInDate = 0;  // in milliseconds; differs after each sign-in, also of the same account

    bool operator==(const Account&) const = default;
};

// The account that is signed in on a device. It lies in the device's facts. Cheap to make; reading is for any thread.
class AccountStore {
public:
    explicit AccountStore(const Device& device = Device::current()) : facts_(device) {}

    std::optional<Account> primaryAccount() const;
    // Nothing signs out. Whoever reads meanwhile finds the account from before or this one.
    Result<void> setPrimaryAccount(const std::optional<Account>& account) const;

    // The handler comes on the queue whenever the primary account differs from the one before.
    Subscription observe(const std::shared_ptr<Queue>& queue, Task changed) const;
    // Reads the account's properties anew, and answers on the queue.
    void refresh(Queue& queue, std::function<void(std::optional<Account>)> done) const;

private:
    Facts facts_;
};
