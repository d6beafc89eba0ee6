#include "tools/device/AlertCommands.h"

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "tools/device/ScreenSession.h"
#include "tools/device/TypedValues.h"
#include "vuvidir/SFClient.h"

using plinthos::ViewerRequests;

namespace {

constexpr const char* usualCardService = "com.velmar.Cardstage";

Result<void> printListed(Arguments arguments, void (ViewerRequests::*question)(ViewerRequests::Listed),
                         const char* nothing, std::string (*heading)(const Dictionary&)) {
    const bool asJson = takeFlag(arguments, "--json");
    TRY(cli::operands(arguments, 0));
    const std::vector<Dictionary> listed = TRY(ScreenSession().ask(question));
    if (asJson) {
        cli::printValue(json::write(Array(listed.begin(), listed.end())));
        return {};
    }
    if (listed.empty()) cli::printLine(nothing);
    for (const Dictionary& each : listed) {
        std::vector<std::string> userInfo;
        for (const auto& [key, value] : each.get("userInfo", Dictionary()))
            userInfo.push_back(key + " " + showValue(value));
        const std::string line =
            formatText("%d  %s   %s", each.get("number", 0ull), heading(each), join(userInfo, ", "));
        cli::printLine(trimmed(line));
    }
    return {};
}

Result<std::uint64_t> listedNumber(const Arguments& arguments) {
    const auto number = parseNumber<std::uint64_t>(TRY(cli::operands(arguments, 1)).front());
    if (!number) return cli::misuse();
    return *number;
}

}  // namespace

Result<void> uiAlertsCommand(const Path&, Arguments arguments) {
    return printListed(arguments, &ViewerRequests::alerts, "No alerts.", [](const Dictionary& alert) {
        return formatText("%s (%s, %s)", alert.get("class", ""), alert.get("service", ""), alert.get("state", ""));
    });
}

Result<void> uiNotificationsCommand(const Path&, Arguments arguments) {
    return printListed(arguments, &ViewerRequests::notifications, "No notifications.", [](const Dictionary& listed) {
        std::vector<std::string> texts{listed.get("title", ""), listed.get("subtitle", ""), listed.get("body", "")};
        std::erase(texts, "");
        const std::string category = listed.get("category", "");
        return formatText("%s %s%s%s: %s", listed.get("bundle", ""), listed.get("identifier", ""),
                          category.empty() ? "" : ", category " + category, listed.get("open", false) ? " (open)" : "",
                          join(texts, " / "));
    });
}

Result<void> uiOpenCommand(const Path&, Arguments arguments) {
    const std::uint64_t number = TRY(listedNumber(arguments));
    return ScreenSession().perform([&](auto& viewer, auto done) { viewer.requests().openNotification(number, done); });
}

Result<void> uiDismissCommand(const Path&, Arguments arguments) {
    const bool ofNotification = takeFlag(arguments, "--notification");
    std::optional<std::uint64_t> number;
    if (ofNotification || !arguments.empty()) number = TRY(listedNumber(arguments));
    return ScreenSession().perform([&](ScreenViewer& viewer, auto done) {
        ofNotification ? viewer.requests().dismissNotification(*number, done)
                       : viewer.requests().dismissAlert(number, done);
    });
}

Result<void> uiShowCommand(const Path&, Arguments arguments) {
    const std::string service = takeOption(arguments, "--service").value_or(usualCardService);
    arguments = TRY(cli::operands(arguments));
    if (arguments.empty()) return cli::misuse();
    Dictionary userInfo;
    for (const std::string& pair : std::span(arguments).subspan(1)) {
        const std::size_t equals = pair.find('=');
        if (equals == 0 || equals == pair.npos) return cli::misuse("not KEY=VALUE: " + pair);
        const std::string key = pair.substr(0, equals), text = pair.substr(equals + 1);
        const std::size_t colon = key.find(':');
        userInfo[key.substr(0, colon)] =
            colon == key.npos ? guessValue(text) : TRY(parseValue(key.substr(colon + 1), text));
    }
    return ScreenSession().perform([&](ScreenViewer& viewer, auto done) {
        viewer.requests().showAlert({service, arguments[0]}, userInfo, done);
    });
}

Result<void> uiTestCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1, 2));
    const auto queue = Program::current().makeQueue("diagnostics");
    std::optional<SFClient> client;
    const Result<void> answer = waitForAnswer(
        *queue, "conveyd", [&](auto done) { client.emplace(queue).diagnosticControl(join(arguments, ""), done); });
    queue->sync([&] { client.reset(); });
    if (answer || answer.error().is(posix::domain, posix::timedOut)) return answer;
    if (answer.error().domain == kondu::errorDomain) return namingDaemon(answer.error(), "conveyd");
    return posixError(
        posix::invalidArgument,
        formatText("conveyd refuses \"%s\": %s. docs/inside/cards.md lists the words", arguments[0], answer.error()));
}
