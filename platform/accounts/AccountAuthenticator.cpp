#include "platform/accounts/AccountAuthenticator.h"

#include <cmath>

#include "platform/accounts/AccountSession.h"
#include "platform/keychain/Keychain.h"
#include "platform/keychain/Replica.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/values/Json.h"

namespace {

constexpr std::string_view accountTokenService = "com.velmar.krds.account";

Error failure(authenticationError::Code code, std::string text) {
    return {std::string(authenticationErrorDomain), code, std::move(text)};
}

Result<Dictionary> contentOf(const Result<AccountServerAnswer>& answered) {
    const AccountServerAnswer answer = TRY(answered);
    if (answer.status == httpStatus::unauthorized)
        return failure(authenticationError::refused, "the account server does not accept this name and password");
    if (answer.status == httpStatus::tooManyRequests)
        return failure(authenticationError::refused, "too many wrong passwords were tried; wait a while");
    const auto content = json::readDictionary(asText(answer.body));
    if (answer.status == httpStatus::ok && content) return content;
    return failure(authenticationError::badAnswer, "the account server answers " + std::to_string(answer.status));
}

// On a queue of its own, so that the caller may wait.
void ask(const AccountServerAddress& server, std::string_view key, Dictionary body, Connectivity connectivity,
         std::function<void(Result<Dictionary>)> completion) {
    const auto queue = Program::current().makeQueue("authentication");
    const auto url = server.urlFor(key);
    queue->async([=, body = std::move(body), completion = std::move(completion)] {
        if (!url) return completion(failure(authenticationError::noServer, "this device has no account server"));
        const HttpClientRequest request{
            .url = *url, .headers = {{"Content-Type", "application/json"}}, .body = toBytes(json::write(body))};
        sendToAccountServer(
            queue, request, connectivity,
            [completion](const Result<AccountServerAnswer>& answer) { completion(contentOf(answer)); },
            server.anchorPem);
    });
}

Result<AuthenticationResults> keepToken(const AuthenticationContext& context, const Result<Dictionary>& answered) {
    const Dictionary answer = TRY(answered);
    const AuthenticationResults results{answer.get("altQsId", ""), answer.get("tokens", Dictionary())};
    const auto* token = results.tokens.find<std::string>(context.serviceIdentifier);
    const bool stillSignedIn = Facts().get(facts::accountName) == context.username;
    if (token && stillSignedIn) TRY(Keychain().setToken(context.username, context.serviceIdentifier, *token));
    return results;
}

Result<void> removeSecretsOf(const std::string& username) {
    using enum Keychain::Kind;
    for (const auto kind : {token, privateKey, certificate}) TRY(Keychain().removeAll(kind, username));
    return {};
}

class ServerAuthenticator final : public AccountAuthenticator {
public:
    void authenticate(const AuthenticationContext& context, Completion completion) override {
        const auto accountToken = Keychain().token(context.username, accountTokenService);
        if (!accountToken)
            return completion(failure(authenticationError::refused, "the account has to be signed in again"));
        ask(AccountServerBag().server(), "authenticate",
            {{"name", context.username}, {"accountToken", *accountToken}, {"service", context.serviceIdentifier}},
            Connectivity::awaited,
            [context, completion](const Result<Dictionary>& answer) { completion(keepToken(context, answer)); });
    }
};

}  // namespace

std::shared_ptr<AccountAuthenticator> AccountAuthenticator::current() {
    const auto published = Program::current().find<AccountAuthenticator>();
    return published ? published : std::make_shared<ServerAuthenticator>();
}

std::optional<std::string> accountAuthorization(const Account& account) {
    const auto token = Keychain().token(account.username, accountTokenService);
    if (!token) return {};
    return "Basic " + toBase64(toBytes(account.altQSID + ":" + *token));
}

Result<void> signInAccount(const std::string& typedName, std::string_view password,
                           const AccountServerAddress& server) {
    const auto answered = std::make_shared<Result<Dictionary>>(Dictionary());
    const Semaphore done;
    ask(server, "signIn", {{"name", typedName}, {"password", password}}, Connectivity::required,
        [answered, done](Result<Dictionary> answer) {
            *answered = std::move(answer);
            done.signal();
        });
    done.wait();

    const Dictionary answer = TRY(*answered);
    const std::string username = answer.get("name", typedName);  // as all the account's devices write it
    const Account account{.username = username,
                          .identifier = answer.get("qsId", ""),
                          .altQSID = answer.get("altQsId", ""),
                          .emailAddresses = textsIn(answer.at("validatedEmails")),
                          .phoneNumbers = textsIn(answer.at("validatedPhones")),
                          .firstName = answer.get("firstName", ""),
                          .signInDate = std::llround(Device::current().engine.wallTime().since1970 * 1000)};
    const std::string token = answer.get("accountToken", "");
    if (account.altQSID.empty() || token.empty())
        return failure(authenticationError::badAnswer, "the account server's answer is incomplete");
    TRY(Keychain().removeAll(Keychain::Kind::token, username));
    TRY(Keychain().setToken(username, accountTokenService, token));
    const std::string former = TRY(Facts().read()).get(facts::accountName);
    TRY(AccountStore().setPrimaryAccount(account));
    keychain::followAccount();
    if (!former.empty() && former != username) TRY(removeSecretsOf(former));
    return AccountServerBag().setServer(server);
}

Result<void> signOutAccount() {
    const std::string username = TRY(Facts().read()).get(facts::accountName);
    if (username.empty()) return {};
    TRY(AccountStore().setPrimaryAccount({}));
    keychain::followAccount();
    return removeSecretsOf(username);
}
