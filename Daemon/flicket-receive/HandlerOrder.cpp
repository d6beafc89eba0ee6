#include "Daemon/flicket-receive/HandlerOrder.h"

#include <algorithm>

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerMixedTypes.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerPDFs.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerUnsupportedType.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWebLinks.h"
#include "platform/filetypes/Types.h"

namespace {

template <class Handler>
std::shared_ptr<SDFlicketHandler> make(const SDFlicketHandler::TransferRef& transfer) {
    return std::make_shared<Handler>(transfer);
}

// Photos and videos are sent together whatever their formats are, so they count as files of one type.
std::shared_ptr<SDFlicketHandler> makeGenericFilesForMedia(const SDFlicketHandler::TransferRef& transfer) {
    const auto handler = std::make_shared<SDFlicketHandlerGenericFiles>(transfer);
    const auto isMedia = [](const SFFlicketTransferItem& item) { return SFIsImage(item.type) || SFIsVideo(item.type); };
    handler->availableApplications = std::ranges::all_of(transfer->metaData.items, isMedia)
                                         ? handler->applicationsOpeningEveryFile()
                                         : std::vector<AppRef>{};
    return handler;
}

}  // namespace

std::vector<HandlerFactory> handlerOrder() {
    return {
        makeGenericFilesForMedia,
        make<SDFlicketHandlerPDFs>,
        make<SDFlicketHandlerGenericFiles>,
        make<SDFlicketHandlerGenericLinks>,
        make<SDFlicketHandlerWebLinks>,
        make<SDFlicketHandlerMixedTypes>,
        make<SDFlicketHandlerUnsupportedType>,
    };
}
