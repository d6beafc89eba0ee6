/*
 * Plays the teaching kit in tests. A program in which the kit is published makes browsers through
 * it, and find, lose and interrupt speak to the delegates of those that run. A target turns a
 * request to send into a Send that is kept in sends, where the test drives it with progress and
 * end. News goes through the queue that the receiver gave, never straight to it.
 */
#pragma once

#include <map>

#include "platform/plugins/GatheryKit.h"
#include "platform/queues/Program.h"

// A teaching kit that does what the test says. For the virtual engine only.
class FakeGathery : public std::enable_shared_from_this<FakeGathery> {
public:
    // Begins when it is run, and ends when it is told to or cancelled.
    struct Send final : GYKSendOperation {
        void addTarget(std::function<void()> handler, Events events, GYKQueue queue) override {
            // One handler for each event: a second one replaces the first. Calling the entry hands
            // the handler to the queue.
            tell[events] = std::bind_front(queue, handler);
        }
        void run() override { tell[started](); }
        // A cancel is told as an end with cancelledBySender, so the ended handler hears of it too.
        void cancel() override { end(GYKError{GYKError::cancelledBySender}); }
        std::optional<GYKError> error() const override { return result; }
        std::int64_t totalUnitCount() const override { return 100; }
        std::int64_t completedUnitCount() const override { return completed; }

        void progress(std::int64_t units) {
            completed = units;
            tell[madeProgress]();
        }
        void end(std::optional<GYKError> error) {
            // Set before the news goes out, since the handler asks error() for it.
            result = std::move(error);
            tell[ended]();
        }

        std::vector<std::string> urls;
        std::optional<std::string> description;
        std::optional<GYKError> result;
        std::int64_t completed = 0;
        std::map<Events, Task> tell;
    };

    static std::shared_ptr<FakeGathery> publishIn(Program& program) {
        const auto kit = std::make_shared<FakeGathery>();
        kit->publishTo(program);
        return kit;
    }

    // The published kit holds this object, so a shared_ptr must own it already, or
    // shared_from_this throws.
    void publishTo(Program& program) {
        program.publish<GatheryKit>(
            std::make_shared<GatheryKit>([kit = shared_from_this()](auto& delegate, GYKQueue queue) {
                return new Browser(kit, delegate, std::move(queue));
            }));
    }

    std::shared_ptr<GYKShareTarget> target(std::string identifier, std::string displayName = {}) {
        const auto made = std::make_shared<Target>(*this);
        made->identifier = std::move(identifier);
        made->displayName = std::move(displayName);
        return made;
    }

    // These reach the browsers that are running.
    void find(std::shared_ptr<GYKShareTarget> target) {
        tell([=](auto& delegate) { delegate.didFindTargets({target}); });
    }
    void lose(std::shared_ptr<GYKShareTarget> target) {
        tell([=](auto& delegate) { delegate.didRemoveTargets({target}); });
    }
    void interrupt() {
        tell([](auto& delegate) { delegate.didInterruptWithError({1, "interrupted"}); });
    }

    std::size_t runningBrowsers() const { return running_.size(); }

    // In the order of their making; a test finds its send here.
    std::vector<std::shared_ptr<Send>> sends;

private:
    struct Target final : GYKShareTarget {
        explicit Target(FakeGathery& kit) : kit(kit) {}
        std::shared_ptr<GYKSendOperation> operationToSendItems(std::vector<std::string> urls, std::string,
                                                               std::optional<std::string> description,
                                                               GYKData) override {
            const auto send = kit.sends.emplace_back(std::make_shared<Send>());
            send->urls = std::move(urls);
            send->description = std::move(description);
            return send;
        }
        // A plain reference, so the kit must outlive its targets.
        FakeGathery& kit;
    };

    struct Browser final : GYKShareTargetBrowser {
        Browser(std::shared_ptr<FakeGathery> kit, GYKShareTargetBrowserDelegate& delegate, GYKQueue queue)
            : kit(std::move(kit)), delegate(delegate), queue(std::move(queue)) {}
        // Listed from resume to invalidate. The list holds bare pointers, so a browser must be
        // invalidated before it goes.
        void resume() override { kit->running_.push_back(this); }
        void invalidate() override { std::erase(kit->running_, this); }

        const std::shared_ptr<FakeGathery> kit;
        GYKShareTargetBrowserDelegate& delegate;
        const GYKQueue queue;
    };

    void tell(const std::function<void(GYKShareTargetBrowserDelegate&)>& news) {
        // The delegate is passed by reference and the news by copy, as the task may run after tell
        // has returned.
        for (Browser* browser : running_) browser->queue(std::bind_front(news, std::ref(browser->delegate)));
    }

    std::vector<Browser*> running_;
};
