/*
 * Turns progress reports into a status line or a few log lines, and speaks up when the reports
 * stop. Each usable report stores the percentage and arms the silence timer, whose callback words
 * the stored value.
 */
#include "tools/beam/ProgressLine.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "tools/beam/Texts.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/OperationKeys.h"

void ProgressLine::show(const Dictionary& progress) {
    constexpr int loggedPercentages[] = {25, 50, 75};
    constexpr Duration standstillMax = 5s;
    const double total = progress.get(kSFOperationTotalBytesKey, 0.0);
    // Without a total there is nothing to divide by; percentage and timer stay as they were.
    if (total <= 0) return;
    const double fraction = std::clamp(progress.get(kSFOperationBytesCopiedKey, 0.0) / total, 0.0, 1.0);
    const int before = std::exchange(percent_, static_cast<int>(100 * fraction));
    // At 100 no further report is due, so silence no longer means trouble.
    percent_ < 100 ? silence_.arm(standstillMax) : silence_.cancel();
    const std::string timeLeft = countText(progress.get(kSFOperationTimeRemainingKey, std::uint64_t{0}), "second");
    const auto line = [&](int percent) { return formatText("%d %% %s, %s left", percent, verb_, timeLeft); };

    const auto terminal = Terminal::current();
    if (terminal->showsStatus()) return terminal->printStatus(line(percent_));
    // A jump may pass several marks: from 20 to 55 it prints the lines for 25 and 50, and a later
    // 60 prints none.
    for (const int mark : loggedPercentages)
        if (before < mark && mark <= percent_) terminal->print(line(mark));
}

void ProgressLine::tellOfSilence() const {
    const auto terminal = Terminal::current();
    const std::string text = formatText("%d %% %s. The connection seems to be lost; trying again.", percent_, verb_);
    terminal->showsStatus() ? terminal->printStatus(text) : terminal->print(text);
}
