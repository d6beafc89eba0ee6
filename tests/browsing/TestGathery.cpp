// A teaching kit as a real shared object. It follows two files beside it, and writes a third:
//
//   Targets   one to a line: "teacher|group|pupil IDENTIFIER NAME"
//   End       how a send ends: "0" for well, an error's code, or "never" until it is cancelled
//   Sent      the URLs of the last send, and "cancelled" if it was

#include <dlfcn.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>

#include "platform/plugins/Gathery.h"

namespace {

// Asks the loader which file holds this very function, so the scripts are found next to the
// library, whatever the working directory.
std::filesystem::path beside(const char* name) {
    Dl_info library{};
    dladdr(reinterpret_cast<void*>(&beside), &library);
    return std::filesystem::path(library.dli_fname).replace_filename(name);
}

class Send final : public GYKSendOperation {
public:
    // Opening the file empties it, so it tells of the last send only. It is closed, and so
    // complete, when the constructor returns.
    explicit Send(const std::vector<std::string>& urls) {
        std::ofstream sent(beside("Sent"));
        for (const std::string& url : urls) sent << url << '\n';
    }

    void addTarget(std::function<void()> handler, Events events, GYKQueue queue) override {
        // Calling the entry passes the handler to the queue, which decides where it runs. A second
        // handler for the same events replaces the first.
        tell_[events] = std::bind_front(queue, handler);
    }

    // Needs handlers for the events it tells, or at() throws. "0" in End ends the send at once;
    // "never", or no file, does not parse as a number and leaves it open for cancel().
    void run() override {
        tell_.at(started)();
        tell_.at(madeProgress)();
        if (std::int64_t code = 0; std::ifstream(beside("End")) >> code) end(code);
    }

    void cancel() override {
        std::ofstream(beside("Sent"), std::ios::app) << "cancelled\n";
        end(GYKError::cancelledBySender);
    }

    std::optional<GYKError> error() const override { return error_; }
    std::int64_t totalUnitCount() const override { return 100; }
    std::int64_t completedUnitCount() const override { return 50; }

private:
    // Ends once: a cancel() after the end still adds its line to Sent, but neither changes the
    // error nor tells anyone. The error is set first, so that it is there when the handler asks.
    void end(std::int64_t code) {
        std::call_once(ended_, [&] {
            if (code != 0) error_ = {code, "as scripted"};
            tell_.at(ended)();
        });
    }

    std::map<Events, std::function<void()>> tell_;
    std::optional<GYKError> error_;
    std::once_flag ended_;
};

struct Target final : GYKShareTarget {
    std::shared_ptr<GYKSendOperation> operationToSendItems(std::vector<std::string> urls, std::string,
                                                           std::optional<std::string>, GYKData) override {
        return std::make_shared<Send>(urls);
    }
};

class Browser final : public GYKShareTargetBrowser {
public:
    Browser(GYKShareTargetBrowserDelegate& delegate, GYKQueue queue) : delegate_(delegate), queue_(std::move(queue)) {}

    void resume() override {
        GYKShareTargets targets;
        std::ifstream script(beside("Targets"));
        for (std::string role; script >> role;) {
            GYKShareTarget& target = *targets.emplace_back(std::make_shared<Target>());
            // From "teacher T1 Ada King" the identifier is "T1" and the name, to the end of the
            // line, "Ada King". "pupil" sets neither flag below.
            std::getline(script >> target.identifier >> std::ws, target.displayName);
            target.isInstructor = role == "teacher";
            target.isGroup = role == "group";
        }
        // The targets are copied into the task, but the delegate is only referred to and must
        // still live when it runs. Without a script the list is empty, and is told all the same.
        queue_([&delegate = delegate_, targets] { delegate.didFindTargets(targets); });
    }

    void invalidate() override {}

private:
    GYKShareTargetBrowserDelegate& delegate_;
    const GYKQueue queue_;
};

}  // namespace

namespace exported {
extern "C" ::GYKShareTargetBrowser* GYKShareTargetBrowser(GYKShareTargetBrowserDelegate& delegate, GYKQueue queue) {
    // The caller receives a bare pointer and owns the browser.
    return new Browser(delegate, std::move(queue));
}
}  // namespace exported
