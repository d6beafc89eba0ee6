#pragma once

#include "platform/apps/AppRegistry.h"

// The status with which the workspace says that no app takes something.
inline constexpr std::int64_t kApplicationNotFound = -10814;

// Opens URLs and documents in the device's apps. Called on the main queue. Every open can fail; its completion comes
// later, on the main queue.
class Workspace {
public:
    enum class Sensitive { no, yes };  // a sensitive URL leads into the user's own data and is not for the log
    enum class MoveOnOpen { no, yes };

    struct OpenOptions {
        Sensitive sensitive = Sensitive::no;
        bool promptUnlock = false;  // a locked device asks for its passcode first; without it nothing is opened
        bool needsScreen = false;   // an app without a program is shown by the home process, or the open fails
    };

    virtual ~Workspace() = default;

    static std::shared_ptr<Workspace> current();  // the one that a test has published, else the system's

    virtual void openURL(const std::string& url, Sensitive sensitive, std::function<void(Error)> done) = 0;
    virtual void openURLWithOptions(const std::string& url, OpenOptions options, std::function<void(Error)> done) {
        openURL(url, options.sensitive, std::move(done));
    }
    // Answers the URL under which the app has the document. To move it there is to copy it: the user knows it by the
    // place where it was saved.
    virtual void openDocument(const std::string& url, const std::string& bundleIdentifier, MoveOnOpen move,
                              std::function<void(Result<std::string>)> done) = 0;
    // The app that was to open the URL is missing, or may not be started.
    virtual void reportFailedOpen(const std::string& url, const std::string& bundleIdentifier) = 0;
};
