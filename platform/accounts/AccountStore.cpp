#include "platform/accounts/AccountStore.h"

#include "platform/settings/AccountFacts.h"

std::optional<Account> AccountStore::primaryAccount() const {
    std::string username = facts_.get(facts::accountName);
    while (!username.empty()) {
        Account account{username,
                        facts_.get(facts::accountIdentifier),
                        facts_.get(facts::accountAltQSID),
                        textsIn(facts_.value(facts::accountEmails)),
                        textsIn(facts_.value(facts::accountPhones)),
                        facts_.get(facts::accountManaged),
                        facts_.get(facts::accountFirstName),
                        facts_.get(facts::accountSignInDate)};
        username = facts_.get(facts::accountName);
        if (username == account.username) return account;
    }
    return {};
}

Result<void> AccountStore::setPrimaryAccount(const std::optional<Account>& account) const {
    const Account next = account.value_or(Account{});
    if (next.username != facts_.get(facts::accountName)) TRY(facts_.set(facts::accountName, {}));
    TRY(facts_.set(facts::accountIdentifier, next.identifier));
    TRY(facts_.set(facts::accountAltQSID, next.altQSID));
    TRY(facts_.set(facts::accountEmails, toArray(next.emailAddresses)));
    TRY(facts_.set(facts::accountPhones, toArray(next.phoneNumbers)));
    TRY(facts_.set(facts::accountManaged, next.managed));
    TRY(facts_.set(facts::accountFirstName, next.firstName));
    TRY(facts_.set(facts::accountSignInDate, next.signInDate));
    return facts_.set(facts::accountName, next.username);
}

Subscription AccountStore::observe(const std::shared_ptr<Queue>& queue, Task changed) const {
    const auto last = std::make_shared<std::optional<Account>>(primaryAccount());
    const Task look = [store = *this, last, changed = std::move(changed)] {
        if (const auto now = store.primaryAccount(); std::exchange(*last, now) != now) changed();
    };
    const FactInfo* const parts[] = {&facts::accountName,      &facts::accountIdentifier, &facts::accountAltQSID,
                                     &facts::accountEmails,    &facts::accountPhones,     &facts::accountManaged,
                                     &facts::accountFirstName, &facts::accountSignInDate};
    const auto observers = std::make_shared<std::vector<Subscription>>();
    for (const FactInfo* fact : parts) observers->push_back(facts_.observe(*fact, queue, look));
    return Subscription([observers] {});
}

void AccountStore::refresh(Queue& queue, std::function<void(std::optional<Account>)> done) const {
    queue.async([store = *this, done = std::move(done)] { done(store.primaryAccount()); });
}
