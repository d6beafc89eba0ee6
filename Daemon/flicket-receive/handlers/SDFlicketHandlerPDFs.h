#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"

// Generic files that are all PDF documents, and are called so.
class SDFlicketHandlerPDFs : public SDFlicketHandlerGenericFiles {
public:
    using SDFlicketHandlerGenericFiles::SDFlicketHandlerGenericFiles;

    std::string_view className() const override { return "SDFlicketHandlerPDFs"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override;
    std::string suitableContentsDescription() const override;
};
