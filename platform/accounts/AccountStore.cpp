#include "platform/accounts/AccountStore.h"

#include "platform/settings/AccountFacts.h"
#include "platform/settings/Announcements.h"

std::optional<Account> AccountStore::primaryAccount() const {
    const Facts now = facts_.snapshot();
    Account account{now.get(facts::accountName),
                    now.get(facts::accountIdentifier),
                    now.get(facts::accountAltQSID),
                    textsIn(now.value(facts::accountEmails)),
                    textsIn(now.value(facts::accountPhones)),
                    now.get(facts::accountManaged),
                    now.get(facts::accountFirstName),
                    now.get(facts::accountSignInDate)};
    if (account.username.empty()) return {};
    return account;
}

Result<void> AccountStore::setPrimaryAccount(const std::optional<Account>& account) const {
    const Account next = account.value_or(Account{});
    return facts_.change({{&facts::accountName, next.username},
                          {&facts::accountIdentifier, next.identifier},
                          {&facts::accountAltQSID, next.altQSID},
                          {&facts::accountEmails, toArray(next.emailAddresses)},
                          {&facts::accountPhones, toArray(next.phoneNumbers)},
                          {&facts::accountManaged, next.managed},
                          {&facts::accountFirstName, next.firstName},
                          {&facts::accountSignInDate, next.signInDate}});
}

Subscription AccountStore::observe(const std::shared_ptr<Queue>& queue, Task changed) const {
    return observeAnnounced(
        facts::accountChangedName, queue, [store = *this] { return store.primaryAccount(); }, std::move(changed));
}

void AccountStore::refresh(Queue& queue, std::function<void(std::optional<Account>)> done) const {
    queue.async([store = *this, done = std::move(done)] { done(store.primaryAccount()); });
}
