#pragma once

#include "Cardstage/kit/CSGBaseMainController.h"
#include "Cardstage/kit/ResultPage.h"

// What the main controllers of the setup cards have in common. On the main queue.

// The error under "eo" in the info of an event that reports a failure. One that cannot be read, or whose code would
// pass for success, is -6700.
Error setupFailureIn(const Dictionary& info);

// The rows for the two failures that lead to the Wi-Fi settings, on the page "WiFiError".
ResultRow wifiNotConnectedRow(std::string_view detailKey);
ResultRow wifiIncompatibleRow(std::string_view detailKey);

// Every failure that a card has no row of its own for, on that page. `title` and `info` are for those of which nothing
// is known; `info` also says what to do when the two devices have lost each other.
void addOtherFailureRows(std::vector<ResultRow>& rows, std::string_view page, std::string_view title,
                         std::string_view info);

std::string currentNetworkName();  // "?": there is none

// With which room a picker begins, so that going on without a choice makes no odd one. Those from the first suggestion
// on are not in the home yet; -1: all are.
std::int64_t usualRoom(const std::vector<std::string>& rooms, std::int64_t firstSuggestedIndex);

ProblemReport setupProblemReport(std::string title, std::string keywords = {});

// Dismisses the card with 11 when "com.velmar.sharing.ProxCard.dismiss" is posted.
Subscription dismissOnExternalRequest(CSGBaseMainController& card);

std::vector<std::string> testHomeNames();  // the test rooms are SFSuggestedRoomNames()
void afterTestDelay(CSGBaseMainController& card, Duration delay, Task step);  // unless it is dismissed by then
