#include "tools/air/things/Kinds.h"

#include "platform/log/Log.h"
#include "platform/values/Spelling.h"
#include "tools/air/things/Guest.h"
#include "tools/air/things/Headphones.h"
#include "tools/air/things/SetupThings.h"
#include "tools/air/things/Stylus.h"
#include "tools/air/things/TVThings.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace things {

namespace {

// clang-format off
#define SETUP_OPTIONS "[--colour N] [--action N] [--save FILE] [--fail STATUS [--at EVENT]]"
constexpr Kind allKinds[] = {
    {"stylus", "Stylus", "[--data HEX] [--battery PERCENT]", "detach, attach", makeStylus},
    {"earbuds", "Earbuds", "[--paired] [--paired-elsewhere] [--refuse] [--mismatch] [--product N] [--colour N] [--battery LEFT,RIGHT,CASE]", "open, close, hold, battery", makeEarbuds},
    {"headphones", "Headphones", "[--paired] [--paired-elsewhere] [--refuse] [--product N] [--colour N] [--battery PERCENT]", "open, close, hold, battery", makeHeadphones},
    {"guest", "Guest", "--wants NETWORK --as ADDRESS [--server URL --anchor FILE [--account NAME]] [--save FILE]", "done, again", makeGuest},
    {"speaker", "Speaker", SETUP_OPTIONS " [--code spoken|audio|printed] [--no-peer-to-peer] | --ready", "done, again", makeSpeaker},
    {"home-audio", "Home Audio", SETUP_OPTIONS, "done, again", makeHomeAudio},
    {"new-phone", "New Phone", SETUP_OPTIONS " [--no-scan] [--migrate]", "done, again, stop, manual", makeNewPhone},
    {"new-watch", "New Watch", "", "done, again", makeNewWatch},

    {"tv-box", "TV Box", SETUP_OPTIONS " | --ready | --pair | --ask-password URL [--scan]", "done (or cancel), again", makeTVBox},
    {"tv-remote", "TV Remote", "", "", makeTVRemote},
};
// clang-format on

}  // namespace

Result<const Kind*> kindNamed(std::string_view word) {
    std::vector<std::string> words;
    for (const Kind& kind : allKinds)
        if (words.emplace_back(kind.word) == word) return &kind;
    const std::optional<std::string> meant = didYouMean(word, words);
    return cli::misuse("there is no thing '" + std::string(word) + "'" +
                       (meant ? ". Did you mean '" + *meant + "'?" : "; there are " + join(words, ", ")));
}

std::string describeKinds() {
    std::string text = "The things, their options, and the lines that they take on standard input:";
    for (const Kind& kind : allKinds) {
        text += formatText("\n  %-11s %s", kind.word, kind.options);
        if (!kind.lines.empty()) text += (kind.options.empty() ? "lines: " : "; lines: ") + std::string(kind.lines);
    }
    return text;
}

Result<void> Simulation::start(const Kind& kind, Arguments options, TakesLines takesLines) {
    TRY(adField::parse(adField::name, body.name));
    thing_ = TRY(kind.make(body, options));
    if (!options.empty())
        return cli::misuse(formatText("'%s' is nothing for %s, which takes %s", options[0], kind.word,
                                      kind.options.empty() ? "no more options" : kind.options));
    body.place([this, takesLines](const Error& refusal) {
        if (const Error error = refusal ? refusal : thing_->start().error()) return Terminal::current()->fail(error);
        if (takesLines == TakesLines::yes) readLines();
    });
    return {};
}

// The thing stays when the input ends.
void Simulation::readLines() {
    Terminal::current()->ask("", [this](const std::optional<std::string>& line) {
        if (!line) return;
        if (const Error error = body.takeLine(*line).error()) body.say("not done: " + error.text + ".");
        readLines();
    });
}

}  // namespace things
