#include "Daemon/flicket/peers/TestPeers.h"

#include "Daemon/status/Hashing.h"
#include "Daemon/status/Providers.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/contacts/ContactStore.h"
#include "platform/crypto/CertificateAuthority.h"
#include "platform/settings/AccountFacts.h"
#include "platform/values/Archive.h"
#include "platform/values/Binary.h"
#include "platform/values/Text.h"

namespace {

std::string commonNameOf(const std::string& address) { return "account.id-" + address; }

Bytes recordOf(const std::string& address, const std::vector<std::string>& furtherAddresses) {
    Array hashes{TestPeers::hexHashOf(address)};
    for (const std::string& further : furtherAddresses) hashes.push_back(TestPeers::hexHashOf(further));
    return binary::encode(Dictionary{{"altQsID", "id-" + address}, {"ValidatedEmailHashes", hashes}});
}

}  // namespace

// Stands in for the account agent. A record is its content in binary form; chains are really verified.
struct TestPeers::Accounts final : AccountIdentityProvider, PeerIdentityProvider {
    explicit Accounts(Date now) : now(now) {}

    SigningIdentity issue(const std::string& address) const {
        return authority.issueIdentity(CertificateTerms::lasting(commonNameOf(address), now, 1));
    }

    SFVelmarIDAccountState accountStateForVelmarID(const std::string&) override {
        return SFVelmarIDAccountState::allGood;
    }
    std::optional<SigningIdentity> copyIdentityForVelmarID(const std::string& velmarID) override {
        return issue(velmarID);
    }
    Dictionary validationRecordInfoForVelmarID(const std::string& velmarID) override {
        return {{kVelmarIDAccountValidationRecordData, recordOf(velmarID, {})}};
    }
    std::optional<SFVelmarIDContactInfo> contactInfoForVelmarID(const std::string& velmarID) override {
        return SFVelmarIDContactInfo{.validatedEmailAddresses = {velmarID}};
    }
    void parseValidationRecordData(Bytes data, std::function<void(Result<Dictionary>)> completion) override {
        if (recordsStayUnread) return;
        const auto record = binary::decode(data).value_or(Value()).to<Dictionary>();
        completion(record ? Result<Dictionary>(*record) : posixError(posix::badMessage));
    }

    Result<void> verifyCertificateChain(const CertificateChain& chain) override {
        return verifyChain(chain, authority.certificate(), now);
    }
    Result<Identity> verifiedIdentityForCertificateChain(const CertificateChain& chain,
                                                         const std::string& emailOrPhone) override {
        if (chainsFail) return posixError(posix::badMessage);
        return Identity{*chain.front().commonName(), emailOrPhone};
    }
    std::optional<Identity> verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone) override {
        ++lookups;
        return Identity{commonNameOf(emailOrPhone), emailOrPhone};
    }
    void verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone,
                                         std::function<void(Result<Identity>)> completion) override {
        Program::current().makeQueue("agent")->async(
            std::bind_front(completion, *verifiedIdentityForEmailOrPhone(emailOrPhone)));
    }

    const Date now;
    const CertificateAuthority authority = CertificateAuthority::root(CertificateTerms::lasting("root", now, 1));
    std::atomic<bool> recordsStayUnread = false;
    bool chainsFail = false;
    int lookups = 0;
};

struct TestPeers::Prober final : PeerProber {
    explicit Prober(TestPeers& peers) : peers(peers) {}

    Subscription probe(const SFNode& node, Delegate delegate) override {
        peers.probed.push_back(node.realName);
        const auto running = std::make_shared<Lifetime>();
        Program::current().mainQueue->async(running->guard([receiver = peers.receivers[node.realName], delegate] {
            if (receiver.failure)
                return delegate(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(receiver.failure)}},
                                {});
            Dictionary results{{kSFOperationReceiverRecordDataKey, receiver.credentials.record},
                               {kSFOperationReceiverModelNameKey, receiver.model}};
            if (!receiver.computerName.empty()) results[kSFOperationReceiverComputerNameKey] = receiver.computerName;
            const CertificateChain& chain = receiver.credentials.chain;
            delegate(kSFOperationEventFinished, results,
                     chain.empty() ? SigningIdentity::selfSigned("anonymous", {}).chain : chain);
        }));
        return Subscription([running] {});
    }

    TestPeers& peers;
};

TestPeers::TestPeers(std::uint64_t seed) : world(seed), accounts_(std::make_shared<Accounts>(world.engine.wallTime())) {
    phone.setPreference("FullyEnableNewHashing", false);  // the monitor then reads the contacts itself
    *AccountServerBag(phone.device).setServer({"", accounts_->authority.certificate().pem()});
    phone.publishInEachProgram<Network>(network.host("phone"));
    phone.publishInEachProgram<ServiceDiscovery>(phoneDiscovery);
    phone.publishInEachProgram<Ether>(ether.entrance());
    phone.publishInEachProgram<MountTable>(mounts);
    phone.publishInEachProgram<AccountIdentityProvider>(accounts_);
    phone.publishInEachProgram<PeerIdentityProvider>(accounts_);
    phone.publishInEachProgram<PeerProber>(std::make_shared<Prober>(*this));
}

TestPeers::~TestPeers() = default;

std::string TestPeers::hexHashOf(std::string_view address) { return toHex(SDHashFromString(address)); }

TestPeers::Credentials TestPeers::credentialsOf(const std::string& address,
                                                const std::vector<std::string>& furtherAddresses) const {
    return {recordOf(address, furtherAddresses), accounts_->issue(address).chain};
}

SigningIdentity TestPeers::identityOf(const std::string& address) const { return accounts_->issue(address); }

void TestPeers::signIn(const std::string& address) {
    phone.setFact(facts::accountName, address);
    *AccountServerBag(phone.device).setServer({"https://localhost", accounts_->authority.certificate().pem()});
}

void TestPeers::saveContact(const Contact& contact) {
    phone.run([&] { *ContactStore().save(contact); });
    world.settle();
}

void TestPeers::failIdentitiesFromChains() { accounts_->chainsFail = true; }

void TestPeers::leaveRecordsUnread() { accounts_->recordsStayUnread = true; }

int TestPeers::accountLookups() const { return accounts_->lookups; }

void TestPeers::publish(const ServiceInstance& service, const TxtRecord& txt, unsigned interface) {
    constexpr std::uint16_t port = 8080;
    publications_[{service.name, service.type}] =
        others_.run([&] { return *discovery.host("others")->publish(service, port, txt, interface, [](auto&) {}); });
    world.advance(1ms);
}

void TestPeers::setTxtRecord(const std::string& name, const std::string& type, const TxtRecord& txt) {
    *publications_.at({name, type})->setTxtRecord(txt);
    world.advance(1ms);
}

void TestPeers::withdraw(const std::string& name, const std::string& type) {
    publications_.erase({name, type});
    world.advance(1ms);
}

void TestPeers::addReceiver(const std::string& name, Receiver receiver) {
    const TxtRecord txt{{"flags", receiver.flags}};
    receivers[lowerAscii(name)] = std::move(receiver);
    publish({name, "_flicket._tcp.", "local"}, txt);
}
