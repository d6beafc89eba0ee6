#pragma once

#include "platform/apps/SystemWorkspace.h"
#include "vuvidir/Queues.h"

// The system's workspace, but it notes the opens, fails those whose URL says "bad", and delays those that say "slow".
// There is no screen, and nothing needs one.
struct NotingWorkspace : SystemWorkspace {
    static bool says(const std::string& url, std::string_view word) {
        return Path(url).filename().native().find(word) != url.npos;
    }

    void openURLWithOptions(const std::string& url, OpenOptions options, std::function<void(Error)> done) override {
        opened.push_back((options.sensitive == Sensitive::yes ? "sensitive " : "") + url);
        SFMainQueue()->after(answerDelay, [=, this] {
            SystemWorkspace::openURLWithOptions(says(url, "bad") ? "unknown:" : url, {options.sensitive}, done);
        });
    }
    void openDocument(const std::string& url, const std::string& app, MoveOnOpen move,
                      std::function<void(Result<std::string>)> done) override {
        const bool fails = says(url, "bad") && failures-- > 0;
        SFMainQueue()->after(says(url, "slow") ? 5s : 0s,
                             [=, this] { SystemWorkspace::openDocument(url, fails ? "missing" : app, move, done); });
    }
    void reportFailedOpen(const std::string&, const std::string& app) override { opened.push_back("failed in " + app); }

    std::vector<std::string> opened;
    Duration answerDelay{};
    int failures = 1;
};
