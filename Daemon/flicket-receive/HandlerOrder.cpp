/*
 * Lists the makers of the handlers, with the particular ones before the general. Each maker builds
 * its handler from the transfer alone, so a handler must exist before it can be asked whether it
 * takes the transfer. Building the list makes no handler yet. Whoever walks it should stop at the
 * first that agrees, since later ones may agree too.
 */
#include "Daemon/flicket-receive/HandlerOrder.h"

#include "Daemon/flicket-receive/handlers/AppFileHandlers.h"
#include "Daemon/flicket-receive/handlers/AppLinkHandlers.h"
#include "Daemon/flicket-receive/handlers/OfficeLinkHandlers.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerAppPack.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCalendarEvents.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCredentialLinks.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerMixedTypes.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerPDFs.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerPhotos.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerProfiles.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerUnsupportedType.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerVoxnote.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWalletItems.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWebLinks.h"

namespace {

// Gives each class a plain function of the same signature, which is what lets them share one list.
// The class must derive from SDFlicketHandler and be constructible from a transfer.
template <class Handler>
std::shared_ptr<SDFlicketHandler> make(const SDFlicketHandler::TransferRef& transfer) {
    return std::make_shared<Handler>(transfer);
}

}  // namespace

// A new handler goes before any that would also take its items: the one for PDFs stands before the
// one for generic files, and the one for credential links before those for generic and web links.
std::vector<HandlerFactory> handlerOrder() {
    return {
        make<SDFlicketHandlerCalendarEvents>,
        make<SDFlicketHandlerContacts>,
        make<SDFlicketHandlerJotterly>,
        make<SDFlicketHandlerPhotos>,
        make<SDFlicketHandlerProfiles>,
        make<SDFlicketHandlerVoiceMails>,
        make<SDFlicketHandlerVoxnote>,
        make<SDFlicketHandlerWalletItems>,
        make<SDFlicketHandlerPDFs>,
        make<SDFlicketHandlerFolianItems>,
        make<SDFlicketHandlerAppPack>,
        make<SDFlicketHandlerCodeyardItems>,
        make<SDFlicketHandlerGenericFiles>,
        make<SDFlicketHandlerCredentialLinks>,
        make<SDFlicketHandlerSharedNimbrelDocumentsLinks>,
        make<SDFlicketHandlerSlidewellLiveLinks>,
        make<SDFlicketHandlerLocaterrFriendsLinks>,
        make<SDFlicketHandlerWorkletLinks>,
        make<SDFlicketHandlerAppvaneLinks>,
        make<SDFlicketHandlerPhoneLinks>,
        make<SDFlicketHandlerFolianLinks>,
        make<SDFlicketHandlerCasterlyLinks>,
        make<SDFlicketHandlerLectoriaLinks>,
        make<SDFlicketHandlerTrovelStoreLinks>,
        make<SDFlicketHandlerLifeletLinks>,
        make<SDFlicketHandlerChartletLinks>,
        make<SDFlicketHandlerGazettraLinks>,
        make<SDFlicketHandlerGenericLinks>,
        make<SDFlicketHandlerWebLinks>,
        make<SDFlicketHandlerMixedTypes>,
        make<SDFlicketHandlerUnsupportedType>,
    };
}
