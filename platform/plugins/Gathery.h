#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// What the daemon asks of Gathery, the teaching kit, which finds the people and groups of a class and sends to them.
// The kit is somebody else's shared object, so this header uses the standard library alone. docs/inside/browsing.md
// tells where it is looked for.

using GYKQueue = std::function<void(std::function<void()> task)>;  // runs the task later; for any thread
using GYKData = std::vector<std::uint8_t>;                         // empty: none

struct GYKError {
    enum : std::int64_t { cancelledByReceiver = 18, cancelledBySender = 404 };

    std::int64_t code = 0;
    std::string text;
};

// Sends some items to one target. For any thread.
class GYKSendOperation {
public:
    enum Events : unsigned { started = 1, ended = 6, madeProgress = 8 };

    virtual ~GYKSendOperation() = default;

    virtual void addTarget(std::function<void()> handler, Events events, GYKQueue queue) = 0;
    virtual void run() = 0;     // once, on a worker; it may wait. Whatever happens, `ended` comes once
    virtual void cancel() = 0;  // also before run()

    virtual std::optional<GYKError> error() const = 0;  // after the end
    virtual std::int64_t totalUnitCount() const = 0;
    virtual std::int64_t completedUnitCount() const = 0;

    std::string name;  // the caller's, to find it again
};

// A teacher, a pupil, a group or a course.
class GYKShareTarget {
public:
    virtual ~GYKShareTarget() = default;

    virtual std::shared_ptr<GYKSendOperation> operationToSendItems(std::vector<std::string> urls,
                                                                   std::string fromBundleIdentifier,
                                                                   std::optional<std::string> description,
                                                                   GYKData previewImageData) = 0;

    // These stay as they are once the target has been reported.
    std::string identifier, displayName, secondaryName;
    GYKData iconImageData;
    bool isInstructor = false, isGroup = false, isCourse = false;
};

using GYKShareTargets = std::vector<std::shared_ptr<GYKShareTarget>>;

// Called only from tasks on the browser's queue.
class GYKShareTargetBrowserDelegate {
public:
    virtual ~GYKShareTargetBrowserDelegate() = default;

    virtual void didFindTargets(const GYKShareTargets& targets) = 0;
    virtual void didRemoveTargets(const GYKShareTargets& targets) = 0;
    virtual void didInterruptWithError(const GYKError& error) = 0;
};

class GYKShareTargetBrowser {
public:
    // The kit has one such function, declared extern "C" under the class's name. The caller owns what it answers.
    using Maker = GYKShareTargetBrowser*(GYKShareTargetBrowserDelegate& delegate, GYKQueue queue);

    virtual ~GYKShareTargetBrowser() = default;

    virtual void resume() = 0;
    virtual void invalidate() = 0;  // the delegate hears no more; sends that have begun go on
};
