#include "tools/account-server/AccountServerTool.h"

#include <cstdio>

#include "account-service/AccountServer.h"
#include "platform/launch/Options.h"
#include "platform/queues/Program.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/SecretInput.h"

namespace {

constexpr const char* usage =
    R"(Issues the certificates and validation records of accounts. All it keeps lies in FOLDER; devices need FOLDER/anchor.pem.

account-server add FOLDER NAME [--email ADDRESS]... [--phone +NUMBER]... [--first-name TEXT] [--last-name TEXT]
    Makes an account or replaces its details. Its password is a line of standard input.

account-server serve FOLDER [--port N] [--interface NAME]
    Serves on port 8771 of all interfaces unless told otherwise, and prints a line for each request.

account-server script FOLDER REQUEST [--status N] [--fields JSON] [--wait MILLISECONDS] [--times N]
    Changes the next answers to createCertificate, fetchCertificate, getMyInfo, findPerson, signIn or authenticate.
)";

constexpr int failureStatus = 1, usageStatus = 2;
constexpr std::uint16_t usualPort = 8771;
constexpr int statusMax = 599;

Error misuse() { return posixError(posix::invalidArgument, "see account-server --help"); }

std::vector<std::string> takeOptions(Arguments& arguments, std::string_view name) {
    std::vector<std::string> values;
    while (const auto value = takeOption(arguments, name)) values.push_back(*value);
    return values;
}

template <class T>
Result<T> takeNumber(Arguments& arguments, std::string_view name, T usual) {
    const auto text = takeOption(arguments, name);
    if (const auto number = text ? parseNumber<T>(*text) : usual) return *number;
    return misuse();
}

Result<void> add(Arguments arguments) {
    const auto emails = takeOptions(arguments, "--email"), phones = takeOptions(arguments, "--phone");
    const auto firstName = takeOption(arguments, "--first-name"), lastName = takeOption(arguments, "--last-name");
    if (arguments.size() != 1 || arguments[0].empty()) return misuse();
    AccountHolder holder = TRY(AccountHolder::with(arguments[0], emails, phones));
    holder.firstName = firstName.value_or("");
    holder.lastName = lastName.value_or("");

    const auto password = readSecretLine("Password: ");
    if (!password || password->empty()) return posixError(posix::invalidArgument, "an account needs a password");
    TRY(AccountAuthority::in(Device::current()));
    return AccountDirectory(Device::current()).set(holder, asText(*password));
}

Result<void> script(Arguments arguments) {
    const int status = TRY(takeNumber<int>(arguments, "--status", httpStatus::ok));
    const auto wait = TRY(takeNumber<std::uint32_t>(arguments, "--wait", 0));
    const auto times = TRY(takeNumber<std::uint16_t>(arguments, "--times", 1));
    const Dictionary fields = TRY(json::readDictionary(takeOption(arguments, "--fields").value_or("{}")));
    if (arguments.size() != 1 || httpStatus::isInterim(status) || status > statusMax) return misuse();
    return AnswerScript(Device::current().folder).add(arguments[0], {status, fields, wait}, times);
}

// Of a request's content only the signing request is shown, which is no secret.
void printRequest(const AccountRequest& request, int status) {
    Dictionary line{{"time", Device::current().engine.wallTime()}, {"request", request.name}, {"status", status}};
    if (const auto* signingRequest = request.body.find<std::string>("csr")) line["csr"] = *signingRequest;
    std::puts(json::write(line).c_str());
    std::fflush(stdout);
}

Result<void> serve(Arguments arguments) {
    const auto port = TRY(takeNumber(arguments, "--port", usualPort));
    const AccountServer::Options options{port, takeOption(arguments, "--interface").value_or(""), printRequest};
    if (!arguments.empty()) return misuse();
    const auto server = std::make_shared<AccountServer>(TRY(AccountAuthority::in(Device::current())), options);
    if (!server->port()) return posixError(posix::addressNotAvailable, "cannot listen on that port and interface");
    Program::current().publish<AccountServer>(server);
    std::printf("Serving on port %d\n", *server->port());
    std::fflush(stdout);
    return {};
}

}  // namespace

int runAccountServerTool(Arguments arguments) {
    const std::string name = arguments.empty() ? "" : arguments[0];
    const auto command = name == "add" ? add : name == "serve" ? serve : name == "script" ? script : nullptr;
    if (!command || arguments.size() < 2) {
        std::fputs(usage, name == "--help" ? stdout : stderr);
        return name == "--help" ? 0 : usageStatus;
    }

    ThreadEngine engine;
    Device home(engine, arguments[1]);
    Program program(home, "account-server", std::_Exit);
    program.mainQueue->async([&] {
        const Error error = command({arguments.begin() + 2, arguments.end()}).error();
        if (error) std::fprintf(stderr, "account-server: %s\n", error.text.c_str());
        if (error || command != serve) program.exit(!error ? 0 : error == misuse() ? usageStatus : failureStatus);
    });
    engine.lendThread();
}
