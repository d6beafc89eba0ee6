#include "tools/device/ScreenCommands.h"

#include <fcntl.h>

#include "platform/plinthos/HomeProcess.h"
#include "platform/plinthos/Renderer.h"
#include "platform/plinthos/ScreenText.h"
#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tools/cli/SecretInput.h"
#include "tools/device/ScreenSession.h"

namespace {

using ActionKind = screen::Action::Kind;
using FindGesture = std::function<Result<screen::Gesture>(const screen::Screen&)>;

constexpr Duration lookLimit = 10s, gestureLimit = 5s, pictureLimit = 60s;

Result<screen::Gesture> findGesture(ScreenSession& session, const FindGesture& find) {
    if (!Facts().get(facts::screenOn))
        return cli::refusal("The screen is off; " + cli::toType("device ui touch") + " wakes it.");
    // What it is meant for may still be on its way to the screen.
    const auto isThere = [find](const screen::Screen& now) { return bool(find(now)); };
    const Result<screen::Gesture> gesture = find(TRY(session.look(isThere, gestureLimit)));
    return gesture ? gesture : cli::refusal(gesture.error().text);
}

Result<void> makeGesture(const FindGesture& find) {
    ScreenSession session;
    return session.act(TRY(findGesture(session, find)));
}

Result<void> onTopPage(ActionKind kind, double number = 0) {
    return makeGesture([=](const screen::Screen& now) { return screen::onTopPage(now, kind, number); });
}

Result<void> inFocusedField(ActionKind kind, const std::string& text = {}) {
    return makeGesture([&](const screen::Screen& now) { return screen::inFocusedField(now, kind, text); });
}

}  // namespace

Result<void> uiLookCommand(const Path&, Arguments arguments) {
    const bool asJson = takeFlag(arguments, "--json");
    const std::optional<std::string> awaited = takeOption(arguments, "--wait");
    TRY(cli::operands(arguments, 0));

    const auto showsAwaited = [awaited](const screen::Screen& now) { return !awaited || shows(now, *awaited); };
    const screen::Screen seen = TRY(ScreenSession().look(showsAwaited, lookLimit));
    const bool on = Facts().get(facts::screenOn), locked = Facts().get(facts::uiLocked);
    if (asJson) {
        cli::printValue(json::write(Dictionary{{"on", on}, {"locked", locked}, {"pages", pagesOf(seen)}}));
    } else {
        const std::vector<std::string> lines = linesOf(seen);
        for (const std::string& line : lines) cli::printLine(line);
        if (!on || locked || lines.empty())
            cli::printLine(!on ? "The screen is off." : locked ? "The screen is locked." : "The screen is empty.");
    }
    return showsAwaited(seen) ? Error() : cli::refusal("\"" + *awaited + "\" did not show within 10 s.");
}

Result<void> uiPictureCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    TRY(ScreenSession().look());  // which tells whether the home process answers

    Bytes picture;
    Error failure;
    kondu::Connection::toService(Renderer::service, Program::current().mainQueue)
        ->synchronousRemote<Renderer>(pictureLimit)
        ->drawPicture([&](Bytes drawn, Error error) { picture = std::move(drawn), failure = std::move(error); });
    if (failure.domain == kondu::errorDomain)
        return posixError(posix::notSupported,
                          "the program facelith, which draws the screen, does not answer. It is built only where Qt 6 "
                          "Quick is installed: scripts/packages.txt lists the packages");
    if (failure) return failure;
    return writeAll(TRY(openFile(arguments[0], O_WRONLY | O_CREAT | O_TRUNC, 0666)).get(), picture);
}

Result<void> uiTapCommand(const Path&, Arguments arguments) {
    if (takeFlag(arguments, "--beside")) return arguments.empty() ? onTopPage(ActionKind::tapBeside) : cli::misuse();
    arguments = TRY(cli::operands(arguments, 1));
    return makeGesture([&](const screen::Screen& now) { return tapOn(now, arguments[0]); });
}

Result<void> uiTypeCommand(const Path&, Arguments arguments) {
    if (arguments == Arguments{" "}) return inFocusedField(ActionKind::type, " ");
    arguments = TRY(cli::operands(arguments, 0, 1));
    if (arguments.size() == 1) return inFocusedField(ActionKind::type, arguments[0]);
    return inFocusedField(ActionKind::type, std::string(asText(TRY(readSecretLine("Text: ")))));
}

Result<void> uiScanCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 1));
    return makeGesture([&](const screen::Screen& now) { return showToScanner(now, arguments[0]); });
}

Result<void> uiKeyCommand(const Path&, Arguments arguments) {
    if (arguments == Arguments{"return"}) return inFocusedField(ActionKind::submit);
    return arguments == Arguments{"backspace"} ? inFocusedField(ActionKind::backspace) : cli::misuse();
}

Result<void> uiDragCommand(const Path&, Arguments arguments) {
    const bool holds = takeFlag(arguments, "--hold");
    const auto points = parseNumber<double>(TRY(cli::operands(arguments, 1)).front());
    if (!points) return cli::misuse();
    ScreenSession session;
    const screen::Gesture gesture =
        TRY(findGesture(session, [&](const auto& now) { return screen::onTopPage(now, ActionKind::drag, *points); }));
    TRY(session.act(gesture));
    if (holds) return {};
    // A card that was dragged all the way may have gone before the finger lets go.
    std::ignore = session.act({gesture.layer, {ActionKind::drop, gesture.action.element}});
    return {};
}

Result<void> uiDropCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    return onTopPage(ActionKind::drop);
}

Result<void> uiHomeCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    return ScreenSession().perform(&ScreenViewer::pressHomeButton);
}

Result<void> uiSideButtonCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    return ScreenSession().perform(
        [](ScreenViewer& viewer, auto done) { viewer.requests().pressSideButtonTwice(done); });
}

Result<void> uiTouchCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    return ScreenSession().perform(&ScreenViewer::touch);
}
