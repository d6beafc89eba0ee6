#include "tools/air/ThingSignIn.h"

#include <cstdio>

#include "platform/accounts/AccountAuthenticator.h"
#include "platform/accounts/AccountServerBag.h"
#include "platform/accounts/AccountSession.h"
#include "platform/crypto/CertificateAuthority.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Json.h"
#include "tools/cli/Commands.h"
#include "tools/cli/SecretInput.h"

namespace {

constexpr std::string_view certifyingService = "com.velmar.pnq.authagent.auth";
constexpr Duration serverLimit = 30s;
constexpr int fetchesMax = 10;

Error badAnswer(std::string_view request) {
    return posixError(posix::badMessage, "the account server does not serve " + std::string(request));
}

// `ask` runs on a queue of its own, and is given the completion.
template <class T>
Result<T> awaited(auto ask) {
    const auto answer = std::make_shared<Result<T>>(posixError(posix::timedOut));
    const Semaphore answered;
    const auto queue = Program::current().makeQueue("account");
    queue->sync([&] {
        ask(queue, [answer, answered](Result<T> result) {
            *answer = std::move(result);
            answered.signal();
        });
    });
    if (!answered.wait(serverLimit)) return posixError(posix::timedOut, "the account server does not answer");
    return *answer;
}

// The requests of the account that is signed in on the running program's device.
class CertifyingRequests {
public:
    static Result<CertifyingRequests> authorised() {
        const Account account = AccountStore().primaryAccount().value_or(Account());
        const AuthenticationResults results = TRY(awaited<AuthenticationResults>([&](const auto&, auto done) {
            AccountAuthenticator::current()->authenticate(
                {account.username, account.altQSID, std::string(certifyingService)}, done);
        }));
        return CertifyingRequests(toBase64(asBytes(account.altQSID + ":" + results.tokens.get(certifyingService, ""))));
    }

    Result<SigningIdentity> newIdentity(const std::string& name) const {
        const PrivateKey key = PrivateKey::generate();
        Dictionary answer = TRY(post("createCertificate", {{"csr", makeSigningRequest(key, name)}}));
        const std::string token = answer.get("certificate", Dictionary()).get("certificateToken", "");
        for (int fetches = 0; fetches < fetchesMax; ++fetches) {
            answer = TRY(post("fetchCertificate", {{"certificateToken", token}}));
            const Dictionary issued = answer.get("certificate", Dictionary());
            if (issued.get("status", "") == "issued")
                return SigningIdentity{key,
                                       {TRY(Certificate::fromPem(issued.get("certificate", ""))),
                                        TRY(Certificate::fromPem(answer.get("intermediateCaCertificate", "")))}};
            if (issued.get("status", "") != "pending") break;
            Semaphore().wait(1s);
        }
        return badAnswer("a certificate");
    }

    Result<Bytes> validationRecord(const Certificate& certificate) const {
        const Dictionary answer =
            TRY(post("getMyInfo", {{"serialNumber", certificate.serialNumber()}, {"clientElbonId", ""}}));
        const Bytes record = fromBase64(answer.get("elbon", "")).value_or(Bytes());
        if (record.empty()) return badAnswer("a validation record");
        return record;
    }

private:
    explicit CertifyingRequests(std::string token) : token_(std::move(token)) {}

    Result<Dictionary> post(std::string_view name, const Dictionary& body) const {
        const auto url = AccountServerBag().server().urlFor(name);
        if (!url) return badAnswer(name);
        const HttpClientRequest request{
            .url = *url,
            .headers = {{"Content-Type", "application/json"}, {"X-Velmar-PNQ-Token", token_}},
            .body = toBytes(json::write(body))};
        const AccountServerAnswer answer = TRY(awaited<AccountServerAnswer>(
            [&](const auto& queue, auto done) { sendToAccountServer(queue, request, Connectivity::required, done); }));
        if (answer.status != httpStatus::ok) return badAnswer(name);
        return json::readDictionary(asText(answer.body));
    }

    std::string token_;
};

Result<things::ThingAccount> signInOnThisDevice(const things::SignIn& request) {
    const AccountServerAddress server = TRY(AccountServerAddress::checked(request.server, request.anchorFile));
    const Certificate anchor = TRY(Certificate::fromPem(server.anchorPem));
    std::setvbuf(stdin, nullptr, _IONBF, 0);  // the lines behind the password are the thing's
    const SecureBytes password = TRY(readSecretLine("Password: "));
    TRY(signInAccount(request.name, asText(password), server));

    const CertifyingRequests requests = TRY(CertifyingRequests::authorised());
    const SigningIdentity identity = TRY(requests.newIdentity(request.name));
    return things::ThingAccount{{identity, TRY(requests.validationRecord(identity.certificate()))}, anchor};
}

}  // namespace

Result<things::ThingAccount> signThingIn(const things::SignIn& request) {
    const TemporaryFolder folder;
    Device device(Program::current().engine, folder.path());
    Program visitor(device, "air");
    return visitor.mainQueue->syncValue([&] { return signInOnThisDevice(request); });
}
