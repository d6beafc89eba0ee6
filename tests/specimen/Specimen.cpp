/*
 * Registers the process's card service, notification extension and system-UI page, keeps their
 * subscriptions in the program, and then hands over to the application's run call.
 */
#include "tests/specimen/Specimen.h"

#include "platform/plinthos/SystemUIService.h"
#include "platform/queues/Program.h"
#include "platform/ui/Bundle.h"
#include "tests/specimen/PlainContents.h"
#include "tests/specimen/cards/SpecimenCards.h"

namespace {

std::shared_ptr<RemoteAlertContent> makeSpecimenCard(const std::string& className,
                                                     std::shared_ptr<RemoteAlertProxy> proxy) {
    // PlainCard does not use the card kit, so the kit's class table has no row for it and it must
    // be picked out first.
    if (className == "PlainCard") return makePlainCard(std::move(proxy));
    return ui::makeCard(specimenCardClasses(), className, std::move(proxy));
}

struct SpecimenServices {
    Subscription cards, extension, systemUI;
};

}  // namespace

void startSpecimen(const Arguments& arguments) {
    ui::Bundle::setMain("specimen");
    const auto services = Program::current().shared<SpecimenServices>();
    services->cards = serveRemoteAlerts(arguments.empty() ? specimenCards : arguments[0], makeSpecimenCard);
    services->extension = serveNotificationExtension("specimen", makePlainExtension);
    services->systemUI = serveSystemUI(specimenPill);
    Application::run(specimenApp, makePlainApp());
}
