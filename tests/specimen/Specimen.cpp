#include "tests/specimen/Specimen.h"

#include "platform/plinthos/SystemUIService.h"
#include "platform/queues/Program.h"
#include "tests/specimen/PlainContents.h"

namespace {

std::shared_ptr<RemoteAlertContent> makeSpecimenCard(const std::string& className,
                                                     std::shared_ptr<RemoteAlertProxy> proxy) {
    if (className == "PlainCard") return makePlainCard(std::move(proxy));
    return nullptr;
}

struct SpecimenServices {
    Subscription cards, extension, systemUI;
};

}  // namespace

void startSpecimen(const Arguments& arguments) {
    const auto services = Program::current().shared<SpecimenServices>();
    services->cards = serveRemoteAlerts(arguments.empty() ? specimenCards : arguments[0], makeSpecimenCard);
    services->extension = serveNotificationExtension("specimen", makePlainExtension);
    services->systemUI = serveSystemUI(specimenPill);
    Application::run(specimenApp, makePlainApp());
}
