#include "Cardstage/common/setup/SetupCards.h"

#include "platform/launch/NotifyName.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"

Error setupFailureIn(const Dictionary& info) {
    const auto error = unarchive<Error>(info.at("eo"));
    return error && *error && error->code != 0 ? *error : SFStatusError(-6700);
}

Subscription dismissOnExternalRequest(CSGBaseMainController& card) {
    return NotifyName("com.velmar.sharing.ProxCard.dismiss").observe(Program::current().mainQueue, card.guard([&card] {
        card.dismiss(CSGDismissReasonExternalRequest);
    }));
}

int testModeIn(const Dictionary& userInfo, int lastMode) {
    for (int mode = 1; mode <= lastMode; ++mode)
        if (userInfo.get("deviceIdentifier", "") == formatText("00000000-0000-0000-0000-0000000000%02X", mode))
            return mode;
    return 0;
}

std::vector<std::string> testHomeNames() { return {"My Home", "Beach House", "Cabin"}; }
