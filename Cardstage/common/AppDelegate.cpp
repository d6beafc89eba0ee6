#include "Cardstage/common/AppDelegate.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/log/Log.h"
#include "platform/log/LogControl.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"
#include "platform/ui/Bundle.h"

namespace {
constexpr Log appLog{"CardstageApp"};
}

void AppDelegate::run(ui::CardClasses cards) {
    CHECK(LogControl("?.*:level=chatty,.*:flags=public"));
    ui::Bundle::setMain("Cardstage");
    const auto delegate = Program::current().shared<AppDelegate>();
    applicationDidStart();
    delegate->termination_ = kondu::LauncherLine::current()->onTerminationImminent(applicationWillEnd);
    delegate->cards_ = ui::serveCards(service, std::move(cards));
}

void AppDelegate::applicationDidStart() {
    appLog.info("DidFinishLaunching");
    SFQMTEnsureInitialized();
}

void AppDelegate::applicationWillEnd() { appLog.info("WillTerminate"); }
