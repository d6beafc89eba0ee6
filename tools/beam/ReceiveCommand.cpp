/*
 * Runs the receive command from its checks to its exit status. Control passes from start to
 * TemporaryMode, then to an information operation that gives the device's name, and then to
 * IncomingTransfers, which handles what arrives. Signals, errors and the end of input all meet in
 * end, which lets open transfers finish for a limited time before exit reports the result. All
 * callbacks share the optional members, and an unset one shows that its stage was not reached.
 */
#include "tools/beam/ReceiveCommand.h"

#include <csignal>

#include "platform/queues/Signals.h"
#include "platform/values/Archive.h"
#include "tools/beam/DownloadsCheck.h"
#include "tools/beam/IncomingTransfers.h"
#include "tools/beam/TemporaryMode.h"
#include "tools/cli/Commands.h"
#include "tools/cli/News.h"
#include "vuvidir/KnownNames.h"

namespace {

// How long the end waits for transfers that have arrived to be put in their place.
constexpr Duration lastTransfersLimit = 5s;

struct ReceiveOptions {
    IncomingTransfers::Accept accept;
    std::string_view mode;
};

// conveyd waits for a certificate, and cannot say that none will ever come.
Result<void> checkContactsFindUs() {
    if (hasProvableAccount()) return {};
    return cli::refusal("Contacts find only a device that can prove its account. " +
                        cli::toType("device account sign-in ADDRESS") + " signs it in with an account server.");
}

// One run of the command: shows the device, lets transfers in, and on a signal leaves all as it found it. Lives on the
// main queue, as a shared object of the program.
class Receiving {
public:
    // Both checks come before mode_ exists, so a refusal has no changed mode to restore.
    void start(const ReceiveOptions& options) {
        if (const auto usable = checkDownloadsFolder(); !usable) return Terminal::current()->fail(usable.error());
        if (options.mode == kSFOperationDiscoverableModeContactsOnly)
            if (const auto found = checkContactsFindUs(); !found) return Terminal::current()->fail(found.error());
        options_ = options;
        // Subscribed before the mode is set, so that a signal during the change already goes
        // through end.
        for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGTERM})
            signals_.push_back(Program::current().shared<Signals>()->handle(signal, SFMainQueue(),
                                                                            [this] { end(deviceStopError()); }));
        mode_.emplace(
            options.mode, [this](const Error& error) { error ? end(error) : askForName(); },
            [](const std::string& text) { Terminal::current()->print(text); });
    }

private:
    void askForName() {
        information_.emplace(kSFOperationKindInformation, [this](SFOperationEvent, const Dictionary& results) {
            const auto* name = results.find<std::string>(kSFOperationReceiverComputerNameKey);
            // One event is enough: it brings either the name or, by its absence, the news that
            // conveyd cannot be reached.
            information_->cancel();
            if (!name) return end(posixError(posix::notConnected, "conveyd cannot be reached"));
            letTransfersIn(*name, unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}));
        });
        information_->resume();
    }

    void letTransfersIn(const std::string& name, const Error& obstacle) {
        const std::string who = options_.mode == kSFOperationDiscoverableModeEveryone ? "Devices" : "Your contacts";
        std::string state = who + " nearby can see this one as \"" + name + "\".";
        // The order matters. An obstacle other than a missing network hides the device entirely;
        // next comes a mode that is not in effect. So in the last branch the obstacle can only be
        // that the network is down, which leaves the devices on this computer.
        if (obstacle && !obstacle.is(posix::domain, posix::networkDown))
            state = "Nobody nearby can see this device until " + obstacle.text + ".";
        else if (!mode_->isInEffect())
            state = mode_->whoSees();
        else if (obstacle)
            state = "Only devices on this computer can see this one until " + obstacle.text + ".";
        Terminal::current()->print(state + " Press Ctrl-C to end.");
        // The task runs when no more answers can be read, and ends the command with an error that
        // points to --yes.
        transfers_.emplace(options_.accept, [this] {
            end(posixError(posix::inputOutput, "there is no input to answer from; --yes accepts without asking"));
        });
    }

    void end(const Error& error) {
        // The first reason wins: a second Ctrl-C, or an error during the wait, neither replaces
        // error_ nor starts the ending again.
        if (std::exchange(ending_, true)) return;
        error_ = error;
        information_.reset();
        // If the name never came, no transfer was let in and there is nothing to wait for.
        if (!transfers_) return exit();
        // Bounds the wait: exit comes after five seconds even if `done` has not.
        lastTransfers_.arm(lastTransfersLimit);
        transfers_->end([this] { exit(); });
    }

    // Reached directly from end, through `done`, or when the time limit runs out; in the last case
    // some transfers may still be open, hence the call that tells of them.
    void exit() {
        if (transfers_) transfers_->tellOfUnfinished();
        if (error_) return Terminal::current()->fail(error_);
        // Without an error, a transfer that came in part still makes the status a failure, so that
        // scripts can notice it.
        Program::current().exit(transfers_ && transfers_->someCameInPart() ? EXIT_FAILURE : EXIT_SUCCESS);
    }

    ReceiveOptions options_{};
    std::optional<TemporaryMode> mode_;
    std::optional<SFOperation> information_;
    std::optional<IncomingTransfers> transfers_;
    std::vector<Subscription> signals_;
    Timer lastTransfers_{SFMainQueue(), [this] { exit(); }};
    bool ending_ = false;
    Error error_;
};

}  // namespace

Result<Task> parseReceiveCommand(Arguments arguments) {
    using Accept = IncomingTransfers::Accept;
    const ReceiveOptions options{.accept = takeFlag(arguments, "--yes") ? Accept::all : Accept::onAnswer,
                                 .mode = takeFlag(arguments, "--from-contacts")
                                             ? kSFOperationDiscoverableModeContactsOnly
                                             : kSFOperationDiscoverableModeEveryone};
    // Checked after both flags have been looked for, so that what remains is measured against zero
    // operands.
    TRY(cli::operands(std::move(arguments), 0));
    return [options] { Program::current().shared<Receiving>()->start(options); };
}
