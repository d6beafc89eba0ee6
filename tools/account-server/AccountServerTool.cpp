#include "tools/account-server/AccountServerTool.h"

#include <algorithm>
#include <cstdio>

#include "account-service/AccountServer.h"
#include "platform/accounts/AccountTerms.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/SecretInput.h"

namespace {

constexpr std::uint16_t usualPort = 8771;
constexpr int statusMax = 599;
constexpr std::string_view scriptedRequests[] = {
    "createCertificate", "fetchCertificate",        "getMyInfo", "findPerson", "signIn",
    "authenticate",      accountTerms::agreeRequest};

std::vector<std::string> takeOptions(Arguments& arguments, std::string_view name) {
    std::vector<std::string> values;
    while (const auto value = takeOption(arguments, name)) values.push_back(*value);
    return values;
}

// What is given joins what there was. An empty value clears that first.
std::vector<std::string> joined(std::vector<std::string> values, const std::vector<std::string>& given) {
    for (const std::string& value : given) value.empty() ? values.clear() : values.push_back(value);
    return values;
}

template <class T>
Result<T> takeNumber(Arguments& arguments, std::string_view name, T usual) {
    const auto text = takeOption(arguments, name);
    if (const auto number = text ? parseNumber<T>(*text) : usual) return *number;
    return cli::misuse(std::string(name) + " takes a number");
}

Result<void> add(Arguments arguments) {
    const auto emails = takeOptions(arguments, "--email"), phones = takeOptions(arguments, "--phone");
    const auto firstName = takeOption(arguments, "--first-name"), lastName = takeOption(arguments, "--last-name");
    const std::string name = TRY(cli::operands(std::move(arguments), 1)).front();
    const AccountDirectory directory(Device::current());
    const std::optional<AccountHolder> known = directory.named(name);
    const AccountHolder earlier = known.value_or(AccountHolder());
    AccountHolder holder =
        TRY(AccountHolder::with(name, joined(earlier.emails, emails), joined(earlier.phones, phones)));
    holder.firstName = firstName.value_or(earlier.firstName);
    holder.lastName = lastName.value_or(earlier.lastName);

    const SecureBytes password = TRY(readSecretLine("Password: "));
    if (password.empty()) return posixError(posix::invalidArgument, "an account needs a password");
    TRY(AccountAuthority::in(Device::current()));
    TRY(directory.set(holder, asText(password)));
    cli::printLine((known ? "Changed the account " : "Made the account ") + holder.name + ".");
    return {};
}

Result<void> script(Arguments arguments) {
    const int status = TRY(takeNumber<int>(arguments, "--status", httpStatus::ok));
    const auto wait = TRY(takeNumber<std::uint32_t>(arguments, "--wait", 0));
    const auto times = TRY(takeNumber<std::uint16_t>(arguments, "--times", 1));
    const Dictionary fields = TRY(json::readDictionary(takeOption(arguments, "--fields").value_or("{}")));
    const std::string request = TRY(cli::operands(std::move(arguments), 1)).front();
    if (!std::ranges::count(scriptedRequests, request))
        return cli::misuse("there is no request " + request + "; there are " +
                           join({std::begin(scriptedRequests), std::end(scriptedRequests)}, ", "));
    if (httpStatus::isInterim(status) || status > statusMax) return cli::misuse("--status takes an HTTP status");
    return AnswerScript(Device::current().folder).add(request, {status, fields, wait}, times);
}

// Of a request's content only the signing request is shown, which is no secret; but no stranger's fills the log.
void printRequest(const AccountRequest& request, int status) {
    Dictionary line{
        {"time", Device::current().engine.wallTime()}, {"request", request.name.substr(0, 100)}, {"status", status}};
    if (const auto* signingRequest = request.body.find<std::string>("csr"); signingRequest && status == httpStatus::ok)
        line["csr"] = *signingRequest;
    cli::printValue(json::write(line));
    std::fflush(stdout);
}

// The server serves all the same: perhaps the clock is wrong only now, just after the computer's start.
void warnOfWrongClock(const AccountAuthority& authority) {
    const Date now = Device::current().engine.wallTime();
    if (authority.check(now)) return;
    const Certificate& certificate = authority.server.certificate();
    const auto day = [](Date date) { return cli::localTime(date, "%Y-%m-%d"); };
    cli::printError("No device trusts this server: its certificates hold from " + day(certificate.notBefore()) +
                    " to " + day(certificate.notAfter()) + ", and today is " + day(now) +
                    ". If it is, the clock was wrong when the server's folder was made: end the server, delete the "
                    "folder and add the accounts again.");
}

Result<void> serve(Arguments arguments) {
    const auto port = TRY(takeNumber(arguments, "--port", usualPort));
    const auto interface = takeOption(arguments, "--interface");
    const AccountServer::Options options{port, interface.value_or(""), printRequest};
    TRY(cli::operands(std::move(arguments), 0));
    TRY(AccountDirectory(Device::current()).check());
    const AccountAuthority authority = TRY(AccountAuthority::in(Device::current()));
    warnOfWrongClock(authority);
    const auto server = std::make_shared<AccountServer>(authority, options);
    if (!server->port())
        return posixError(posix::addressNotAvailable, interface ? "cannot listen on that port and interface"
                                                                : "cannot listen on port " + std::to_string(port) +
                                                                      "; is the server running already?");
    Program::current().publish<AccountServer>(server);
    std::printf("Serving on port %d\n", *server->port());
    std::fflush(stdout);
    return {};
}

struct ServerCommand {
    std::string_view name, arguments, summary;
    Result<void> (*run)(Arguments arguments);  // what follows the folder, which is the device's
};

constexpr std::string_view introduction =
    "Issues the certificates and validation records of accounts.\n"
    "All that it keeps lies in FOLDER; devices need the file anchor.pem in it.";

// clang-format off
constexpr ServerCommand commands[] = {
    {"add", "FOLDER NAME [--email ADDRESS|\"\"]... [--phone +NUMBER|\"\"]... [--first-name TEXT|\"\"] [--last-name TEXT|\"\"]", "Makes an account, or changes its password and adds what else is given; \"\" clears its kind. The password is a line of standard input.", add},
    {"serve", "FOLDER [--port N] [--interface NAME]", "Serves on port 8771 of all interfaces unless told otherwise, and prints a line for each request.", serve},
    {"script", "FOLDER REQUEST [--status N] [--fields JSON] [--wait MILLISECONDS] [--times N]", "Changes the next answers to createCertificate, fetchCertificate, getMyInfo, findPerson, signIn or authenticate.", script},
};
// clang-format on

}  // namespace

int runAccountServerTool(Arguments arguments) {
    const cli::Tool tool("account-server", introduction, commands);
    int status = 0;
    const std::optional<std::size_t> row = tool.takeCommandOrHelp(arguments, status);
    if (!row) return status;
    if (arguments.empty() || arguments[0].empty() || arguments[0].starts_with('-'))
        return tool.report(cli::misuse("the server's folder comes first"), *row);

    ThreadEngine engine;
    Device home(engine, arguments[0]);
    Program program(home, "account-server", std::_Exit);
    program.mainQueue->async([&] {
        const Result<void> result = commands[*row].run({arguments.begin() + 1, arguments.end()});
        if (!result || commands[*row].run != serve) program.exit(tool.report(result, *row));
    });
    engine.lendThread();
}
