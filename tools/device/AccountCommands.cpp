#include "tools/device/AccountCommands.h"

#include "platform/accounts/AccountAuthenticator.h"
#include "platform/contacts/PhoneNumbers.h"
#include "platform/devices/Devices.h"
#include "platform/ether/TypedAddress.h"
#include "platform/http/HttpTask.h"
#include "platform/kondu/Connection.h"
#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "tools/cli/SecretInput.h"
#include "tools/device/AccountPlugins.h"
#include "vuvidir/SFClient.h"
#include "vuvidir/SFCompanionProtocols.h"
#include "vuvidir/SFVelmarIDRecords.h"

namespace {

constexpr Duration lookInterval = 200ms, identityLimit = 1min;

template <class T>
Result<T> askAgent(const std::function<void(SFAccountRequests&, kondu::Reply<T, Error>)>& request) {
    const auto answer = std::make_shared<Result<T>>(T());
    const Semaphore answered;
    const auto queue = Program::current().makeQueue("account");
    std::optional<SFClient> client;
    queue->sync([&] {
        request(client.emplace(queue).account(), [answer, answered](T value, Error error) {
            *answer = error ? Result<T>(namingDaemon(error, "conveyd")) : std::move(value);
            answered.signal();
        });
    });
    const Result<void> awaited = awaitAnswer(answered, "conveyd");
    queue->sync([&] { client.reset(); });
    TRY(awaited);
    return *answer;
}

// Only saves time: the agent gets there by itself later.
void hurryAgent(const Path& folder, const std::string& requestType = "triggerVerify") {
    if (!isDeviceRunning(folder)) return;
    std::ignore = askAgent<Dictionary>([&](auto& agent, auto reply) {
        agent.requestWithInfo({{"requestType", requestType}}, std::move(reply));
    });
}

// The agent gets the identity first and then the record, and answers a request to hurry before either.
bool hasNewRecord(const std::string& username) {
    const auto answer = askAgent<Value>([](auto& agent, auto reply) { agent.myAccount(std::move(reply)); });
    const auto account = unarchive<SFVelmarIDAccount>(answer.valueOr({}));
    return account && account->velmarID == username && account->validationRecord &&
           !account->validationRecord->needsUpdate();
}

Result<void> awaitIdentity(const Path& folder) {
    if (!isDeviceRunning(folder)) return {};
    const std::string username = AccountStore().primaryAccount().value_or(Account()).username;
    const Engine& engine = Device::current().engine;
    const Instant began = engine.now();
    for (bool told = false; !hasNewRecord(username); Semaphore().wait(lookInterval)) {
        const Duration waited = engine.now() - began;
        if (waited > identityLimit)
            return cli::refusal("Signed in, but the identity has not come yet; " +
                                cli::toType("device log | grep account") + " says why.");
        if (waited > silenceMax && !std::exchange(told, true)) printWaiting("the account server");
    }
    return {};
}

// A daemon that is not reached notices a sign-out at its next start.
void tellDaemon(const Path& folder, void (SFCompanionProtocol::*news)(kondu::Reply<Error>)) {
    if (!isDeviceRunning(folder)) return;
    const auto connection = kondu::Connection::toService(std::string(kSFCompanionServiceName), SFMainQueue());
    std::invoke(news, connection->synchronousRemote<SFCompanionProtocol>(daemonLimit), [](const Error&) {});
}

// With a clock that is wrong no certificate is trusted.
Error explained(const Error& failure) {
    if (!failure.is(urlErrorDomain, urlError::serverCertificateUntrusted)) return failure;
    return {failure.domain, failure.code,
            formatText("%s. Is --anchor the server's anchor.pem, and is it %@ there too?", failure.text,
                       Device::current().engine.wallTime())};
}

}  // namespace

Result<void> accountSignInCommand(const Path& folder, Arguments arguments) {
    const auto url = takeOption(arguments, "--server"), anchor = takeOption(arguments, "--anchor");
    const bool hurry = takeFlag(arguments, "--now");
    const std::string name = ether::addressFromTyped(TRY(cli::operands(arguments, 1)).front(), activeCountryCode());
    if (url.has_value() != anchor.has_value()) return cli::misuse("--server and --anchor go together");
    const auto account = AccountStore().primaryAccount();
    // One that `device set account` has named belongs to no server yet.
    const bool hadServer = account && account->signInDate != 0;
    const AccountServerAddress current = AccountServerBag().server(),
                               server = url ? TRY(AccountServerAddress::checked(*url, *anchor)) : current;
    // One that has moved keeps its anchor.
    if (hadServer && server.anchorPem != current.anchorPem)
        return posixError(posix::busy, account->username + " is signed in with another server; sign out first");
    if (server.url.empty())
        return posixError(posix::invalidArgument, "this device has no account server yet; give --server and --anchor");

    const SecureBytes password = TRY(readSecretLine("Password: "));
    if (const auto signedIn = signInAccount(name, asText(password), server); !signedIn)
        return explained(signedIn.error());
    tellAccountPlugins(account, AccountStore().primaryAccount());
    tellDaemon(folder, &SFCompanionProtocol::velmarAccountSignedIn);
    // Of the same account as before the agent has a record already, and would ask for another one days later.
    const bool again = hadServer && account->username == name;
    if (again || hurry) hurryAgent(folder, again ? "triggerPush" : "triggerVerify");
    return hurry ? awaitIdentity(folder) : Result<void>();
}

Result<void> accountSignOutCommand(const Path& folder, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const auto account = AccountStore().primaryAccount();
    TRY(signOutAccount());
    tellAccountPlugins(account, std::nullopt);
    tellDaemon(folder, &SFCompanionProtocol::velmarAccountSignedOut);
    hurryAgent(folder);
    return {};
}

Result<void> accountShowCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const Dictionary status =
        TRY(askAgent<Dictionary>([](auto& agent, auto reply) { agent.statusInfo(std::move(reply)); }));
    std::string text(trimmed(status.get("AgentDescription", "")));
    // The agent begins on a new account a little later.
    if (constexpr std::string_view none = "User Not Signed In"; text.ends_with(none) && AccountStore().primaryAccount())
        text.replace(text.size() - none.size(), none.size(), "Signing in…");
    cli::printLines(text);
    return {};
}
