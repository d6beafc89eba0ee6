/*
 * Reads the arguments of a send, adds links typed as input, and sends everything in batches to one
 * receiver. parseSendCommand() only checks and collects; the task it returns starts a Sending,
 * which surveys the batches, lets ReceiverChoice find the receiver and then goes from batch to
 * batch through the callback of each BatchSend. The program ends from within those callbacks, with
 * success only if all of every batch arrived.
 */
#include "tools/beam/SendCommand.h"

#include <algorithm>
#include <csignal>

#include "platform/launch/Options.h"
#include "platform/queues/Program.h"
#include "platform/queues/Signals.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "tools/beam/BatchSend.h"
#include "tools/beam/ReceiverChoice.h"
#include "tools/beam/Texts.h"
#include "tools/cli/News.h"
#include "tools/cli/SecretInput.h"
#include "tools/cli/Terminal.h"

namespace {

// The shell's convention for a program ended by a signal: 128 + 2 = 130 for SIGINT.
constexpr int interruptedStatus = 128 + SIGINT;

// Sends the batches one after the other, and stops at the first of which nothing arrives.
class Sending {
public:
    // Surveys every batch before a receiver is chosen, so one that cannot be read fails the
    // command before anything is offered.
    Result<void> start(const Arguments& words, std::optional<std::string> receiverName, std::string app) {
        app_ = std::move(app);
        for (Batch& batch : TRY(batchesOf(words))) {
            const Batch::Contents contents = TRY(batch.survey());
            batches_.emplace_back(std::move(batch), contents);
        }
        choice_.emplace(std::move(receiverName), [this](SFNodeRef receiver) { sendFrom(0, receiver); });
        return {};
    }

private:
    void sendFrom(std::size_t index, const SFNodeRef& receiver) {
        if (index == batches_.size()) return Program::current().exit(allArrived_ ? EXIT_SUCCESS : EXIT_FAILURE);
        const auto& [batch, contents] = batches_[index];
        send_.emplace(batch, contents, receiver, app_, [=, this](BatchSend::Arrived arrived) {
            // A batch that arrives in part does not stop the next one, but the exit status stays a
            // failure from then on.
            allArrived_ &= arrived == BatchSend::Arrived::all;
            arrived == BatchSend::Arrived::nothing ? giveUp(index + 1) : sendFrom(index + 1, receiver);
        });
    }

    // The batch that failed was offered, so the list begins after it. If it was the last, the span
    // is empty and nothing is printed.
    void giveUp(std::size_t firstUnoffered) const {
        SFLeftOutItems rest;
        for (const auto& [batch, contents] : std::span(batches_).subspan(firstUnoffered)) {
            for (const Path& file : batch.files) rest.add(file.filename().native());
            for (const std::string& link : batch.links) rest.add(linkText(link));
        }
        if (rest.count > 0) Terminal::current()->printError("Not offered: " + namesText(rest));
        Program::current().exit(EXIT_FAILURE);
    }

    // The daemon ends the send when this program has gone.
    void interrupt() const {
        Terminal::current()->end(interruptedStatus, send_ ? send_->interruptedText() : "Cancelled.");
    }

    std::vector<std::pair<Batch, Batch::Contents>> batches_;
    std::string app_;
    bool allArrived_ = true;
    std::optional<ReceiverChoice> choice_;
    std::optional<BatchSend> send_;
    // Declared after the state that interrupt() reads, so it is made later and destroyed earlier
    // than that state.
    const Subscription interrupt_ =
        Program::current().shared<Signals>()->handle(SIGINT, Program::current().mainQueue, [this] { interrupt(); });
    const Subscription deviceStop_ = sayWhenDeviceStops();
};

// A line may hold a password, so none is shown or repeated.
Result<Arguments> withLinksOfInput(Arguments words) {
    if (std::ranges::any_of(words, isPasswordLink))
        return cli::misuse("other users can see a command line; give a password's link to " +
                           cli::toType("beam send -") + " as its input");
    // However many "-" there are, the input is read once; without one it is not read at all.
    if (std::erase(words, "-") == 0) return words;
    // Blank lines count too, so the number in an error is that of the line as typed.
    for (int number = 1; const auto line = readSecretLine("Link (Ctrl-D ends): "); ++number) {
        const std::string link(trimmed(asText(*line)));
        if (link.empty()) continue;
        if (schemeOfURL(link).empty()) return cli::misuse("line " + std::to_string(number) + " is no link");
        // A password is typed as it is: no "%" in it begins an escape.
        words.push_back(isPasswordLink(link) ? join(split(link, '%'), "%25") : link);
    }
    return words;
}

}  // namespace

Result<Task> parseSendCommand(Arguments arguments) {
    // The options must be taken out first, because operands() refuses words that still begin with
    // "--".
    const auto receiverName = takeOption(arguments, "--to");
    const auto app = takeOption(arguments, "--as");
    arguments = TRY(withLinksOfInput(TRY(cli::operands(std::move(arguments)))));
    // Checked after the input is read, so "-" with no links typed is a misuse as well.
    if (arguments.empty()) return cli::misuse("there is nothing to send");
    return Task([arguments, receiverName, app] {
        if (const auto started = Program::current().shared<Sending>()->start(arguments, receiverName, app.value_or(""));
            !started)
            Terminal::current()->fail(started.error());
    });
}
