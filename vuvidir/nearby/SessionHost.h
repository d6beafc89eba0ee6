#pragma once

#include "platform/crypto/Certificate.h"
#include "platform/queues/Device.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/nearby/SFDevice.h"

namespace nearby {

// What sessions need of the program that they run in, conveyd or a simulated thing. Each function is optional, and is
// called on the sessions' queue.
struct SessionHost {
    struct Account {
        SigningIdentity identity;
        Bytes record;  // its validation record
    };
    using Judged = std::function<void(Result<std::string> contactIdentifier)>;

    Device& device;  // has the stored keys

    std::function<std::string()> ownName;  // for the peer's list of paired things
    std::function<SFDevice(const Uuid& peer)> describe;
    std::function<Result<Subscription>(const Dictionary& fields)> advertiseAction;

    // Without these no session is proven as a contact's. `isAccount` says at once whether the chain is that of an
    // account which this device trusts; an opener shows its own account to nobody else. `judgeAccount` answers later,
    // on the sessions' queue, whether the chain's holder is that contact; without an identifier, which contact it is.
    std::function<std::optional<Account>()> ownAccount;
    std::function<bool(const CertificateChain& chain)> isAccount;
    std::function<void(CertificateChain chain, Bytes record, std::string contactIdentifier, Judged judged)>
        judgeAccount;
};

}  // namespace nearby
