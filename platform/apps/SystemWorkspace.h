#pragma once

#include "platform/apps/Workspace.h"

// The workspace of a Linux computer. An app's program gets the URL as its one argument, never through a shell; an app
// without a program here gets it from the home process, if that runs or a screen is needed, and else opens by doing
// nothing. The Files app keeps documents in Downloads, any other in
// Library/Apps/<identifier>/Inbox.
class SystemWorkspace : public Workspace {
public:
    void openURL(const std::string& url, Sensitive sensitive, std::function<void(Error)> done) override;
    void openURLWithOptions(const std::string& url, OpenOptions options, std::function<void(Error)> done) override;
    void openDocument(const std::string& url, const std::string& bundleIdentifier, MoveOnOpen move,
                      std::function<void(Result<std::string>)> done) override;
    void reportFailedOpen(const std::string& url, const std::string& bundleIdentifier) override;
};
