#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericLinks.h"

// Takes links that belong to one app of the system. Its sentence speaks of one link, whatever their number.
struct AppLinkHandler : SDFlicketHandlerGenericLinks {
    using SDFlicketHandlerGenericLinks::SDFlicketHandlerGenericLinks;
    std::string suitableContentsDescription() const override { return alertMessage({kind_.typeKey, 1}); }
};

struct SDFlicketHandlerSharedNimbrelDocumentsLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerLocaterrFriendsLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsTitle() const override;
};

// Links to documents of the office apps.
struct SDFlicketHandlerWorkletLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerAppvaneLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerPhoneLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerTrovelStoreLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};

// Links for one of the apps of the creative suite.
struct SDFlicketHandlerLifeletLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerChartletLinks : AppLinkHandler {
    using AppLinkHandler::AppLinkHandler;
    std::string suitableContentsDescription() const override;
};
