#include "VelmarIDAgent/AccountAgentRows.h"

#include "Daemon/core/ClientRequestsAccount.h"
#include "Daemon/status/Providers.h"
#include "VelmarIDAgent/SDVelmarIDAgent.h"
#include "vuvidir/SFVelmarIDTrust.h"

namespace {

Value archived(const std::optional<SFVelmarIDAccount>& account) { return account ? archive(*account) : Value(); }

// The agent as the rest of the daemon sees it.
class AccountFeature final : public Component,
                             public AccountIdentityProvider,
                             public AccountRequestProvider,
                             public PeerIdentityProvider {
public:
    void prefsChanged() override { agent_->prefsChanged(); }
    void invalidate() override { agent_->invalidate(); }
    std::string state(StateLevel) override { return agent_->detailedDescription(); }

    // For the monitor
    SFVelmarIDAccountState accountStateForVelmarID(const std::string& velmarID) override {
        return agent_->accountStateForVelmarID(velmarID);
    }
    std::optional<SigningIdentity> copyIdentityForVelmarID(const std::string& velmarID) override {
        return agent_->copyIdentityForVelmarID(velmarID);
    }
    Dictionary validationRecordInfoForVelmarID(const std::string& velmarID) override {
        return agent_->validationRecordInfoForVelmarID(velmarID);
    }
    std::optional<SFVelmarIDContactInfo> contactInfoForVelmarID(const std::string& velmarID) override {
        const auto account = agent_->accountForVelmarID(velmarID);
        return account ? account->contactInfo : std::nullopt;
    }
    void parseValidationRecordData(Bytes data, std::function<void(Result<Dictionary>)> completion) override {
        completion(SFVelmarIDParseValidationRecordData(data));
    }

    // For clients
    Value accountForVelmarID(const std::string& velmarID) override {
        return archived(agent_->accountForVelmarID(velmarID));
    }
    Value myAccount() override { return archived(agent_->myAccount()); }
    void personInfoWithEmailOrPhone(const std::string& emailOrPhone,
                                    std::function<void(Value, Error)> completion) override {
        agent_->personInfoWithEmailOrPhone(emailOrPhone, nullptr, [completion](const auto& person) {
            completion(person ? archive(*person) : Value(), person.error());
        });
    }
    void requestWithInfo(const Dictionary& info, std::function<void(Dictionary, Error)> completion) override {
        agent_->requestWithInfo(info, [completion](const Result<std::string>& text) {
            completion(text ? Dictionary{{"result", *text}} : Dictionary(), text.error());
        });
    }
    Dictionary statusInfo() override { return agent_->statusInfo(); }

    // For beaming
    Result<void> verifyCertificateChain(const CertificateChain& chain) override {
        return SFVelmarIDVerifyCertificateChainSync(chain);
    }
    Result<Identity> verifiedIdentityForCertificateChain(const CertificateChain& chain,
                                                         const std::string& emailOrPhone) override {
        return SDVelmarIDAgent::verifiedIdentityForCertificateChain(chain, emailOrPhone);
    }
    std::optional<Identity> verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone) override {
        return agent_->verifiedIdentityForEmailOrPhone(emailOrPhone);
    }
    void verifiedIdentityForEmailOrPhone(const std::string& emailOrPhone,
                                         std::function<void(Result<Identity>)> completion) override {
        agent_->verifiedIdentityForEmailOrPhone(emailOrPhone, nullptr, std::move(completion));
    }

private:
    const std::shared_ptr<SDVelmarIDAgent> agent_ = SDVelmarIDAgent::sharedAgent();
};

std::shared_ptr<Component> makeAccountFeature() {
    const auto feature = std::make_shared<AccountFeature>();
    Program::current().publish<AccountRequestProvider>(feature);
    Program::current().publish<PeerIdentityProvider>(feature);
    publishProvider<AccountIdentityProvider>(feature);
    return feature;
}

}  // namespace

void addAccountAgentRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "account",
                                 .phase = Phase::serverAgent,
                                 .order = startOrder::accountAgent,
                                 .make = makeAccountFeature});
}
