#include "Cardstage/common/setup/SetupCards.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Localized.h"
#include "vuvidir/setup/DialogueMessages.h"
#include "vuvidir/setup/SetupEvents.h"

namespace {

ResultRow wifiRow(std::int64_t status, std::string_view titleKey, std::string_view detailKey) {
    return {.statuses = {status},
            .page = "WiFiError",
            .title = titleKey,
            .info = detailKey,
            .image = ui::Image::named("WiFiAppIcon.png").asAppIcon(),
            .reason = CSGDismissReasonOpenWiFiSettings,
            .opens = "settings:page=WIFI"};
}

}  // namespace

Error setupFailureIn(const Dictionary& info) {
    const auto error = unarchive<Error>(info.at(kSFSetupErrorKey));
    return error && *error && error->code != 0 ? *error : SFStatusError(kSFSetupStatusUnexplained);
}

ResultRow wifiNotConnectedRow(std::string_view detailKey) {
    return wifiRow(kSFSetupStatusNoWiFi, "WIFI_NOT_CONNECTED_TITLE", detailKey);
}

ResultRow wifiIncompatibleRow(std::string_view detailKey) {
    return wifiRow(kSFSetupStatusWiFiIncompatible, "WIFI_INCOMPATIBLE_TITLE", detailKey);
}

void addOtherFailureRows(std::vector<ResultRow>& rows, std::string_view page, std::string_view title,
                         std::string_view info) {
    std::vector<ResultRow> others{
        {.statuses = {kSFSetupStatusNotHomeOwner},
         .title = "SETUP_NOT_HOME_OWNER_TITLE",
         .info = "SETUP_NOT_HOME_OWNER_DETAIL"},
        {.statuses = {kSFSetupStatusWiFiConnectFailed},
         .title = "WIFI_CONNECT_FAILED_TITLE",
         .info = "WIFI_CONNECT_FAILED_DETAIL"},
        {.statuses = {kSFStatusInUse, kSFStatusNoResources}, .title = "SETUP_BUSY_TITLE", .info = "SETUP_BUSY_INFO"},
        {.statuses = {setup::statusNoSpace}, .title = "SETUP_NO_SPACE_TITLE", .info = "SETUP_NO_SPACE_INFO"},
        {.statuses = {kSFStatusPeerCancelled}, .title = "SETUP_STOPPED_TITLE", .info = "SETUP_STOPPED_INFO"},
        {.statuses = {kSFStatusTimeout, kSFStatusUnreachable}, .title = "SETUP_NO_ANSWER_TITLE", .info = info},
        {.statuses = {kSFStatusNoConnection, kSFStatusEnded}, .title = "SETUP_CONNECTION_LOST_TITLE", .info = info},
        {.title = title, .info = info},
    };
    for (ResultRow& row : others) {
        row.page = page;
        row.button = "OK_BUTTON_TITLE";
        row.showsInternals = true;
        rows.push_back(std::move(row));
    }
}

std::string currentNetworkName() {
    const std::string network = Facts().get(facts::wifiNetwork);
    return network.empty() ? "?" : network;
}

std::int64_t usualRoom(const std::vector<std::string>& rooms, std::int64_t firstSuggestedIndex) {
    const std::int64_t livingRoom =
        std::ranges::find(rooms, SFLocalizedStringForKey("ROOM_LIVING_ROOM")) - rooms.begin();
    return livingRoom < (firstSuggestedIndex > 0 ? firstSuggestedIndex : std::ssize(rooms)) ? livingRoom : 0;
}

ProblemReport setupProblemReport(std::string title, std::string keywords) {
    return {.title = std::move(title), .componentName = "Devedizev Izori", .keywords = std::move(keywords)};
}

Subscription dismissOnExternalRequest(CSGBaseMainController& card) {
    return NotifyName("com.velmar.sharing.ProxCard.dismiss").observe(Program::current().mainQueue, card.guard([&card] {
        card.dismiss(CSGDismissReasonExternalRequest);
    }));
}

std::vector<std::string> testHomeNames() { return {"My Home", "Beach House", "Cabin"}; }

void afterTestDelay(CSGBaseMainController& card, Duration delay, Task step) {
    Program::current().mainQueue->after(delay, card.guard([&card, step = std::move(step)] {
        if (!card.dismissed()) step();
    }));
}
