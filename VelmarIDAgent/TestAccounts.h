#pragma once

#include "VelmarIDAgent/AccountAgentRows.h"
#include "account-service/AccountAuthority.h"
#include "platform/testing/TestWorld.h"

// Accounts for the devices of a TestWorld, without a server:
//
//     TestAccounts accounts(world);
//     accounts.signIn(phone, {.name = "ann@example.com", .phones = {"+1 555 010 0001"}});
//     installConveyd(phone, {addAccountAgentRows, addContactHashRows, ...});
//
// Devices with the same name in one TestAccounts are one person's. Those of another TestAccounts are not trusted.
// Lookups that would ask the server fail at once. Used from the test's body.
class TestAccounts {
public:
    struct Person {
        std::string name;                         // also the first address, if it is one
        std::vector<std::string> emails, phones;  // numbers in their international form
    };

    explicit TestAccounts(TestWorld& world);

    // Gives the device the anchor, the account, an identity and a validation record, as the agent would have stored
    // them. A conveyd that has run on it already needs a restart().
    void signIn(TestDevice& device, const Person& person) const;
    void giveAnchor(TestDevice& device) const;  // for one that has no account, and is to know those of others

    // For a peer that the test plays itself.
    SigningIdentity identityOf(const Person& person) const;
    Bytes validationRecordOf(const Person& person) const;
    static std::string accountIdentifierOf(const Person& person);

private:
    Engine& engine_;
    const AccountAuthority authority_;
};
