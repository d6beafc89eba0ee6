#pragma once

#include <functional>

#include "platform/values/Error.h"

// Whether the device is worn, and by somebody who has moved. These are the answers of a device that cannot tell.
// Completions come at once.
class Wrist {
public:
    virtual ~Wrist() = default;

    virtual bool inPosition() const { return false; }
    bool deviceOnWrist() const { return inPosition(); }
    void getWristAndMotionStateWithCompletionHandler(const std::function<void(bool onWrist, bool motion)>& done) const {
        if (done) done(inPosition(), hasMoved());
    }
    void wristDetectionDisabled(const std::function<void(bool disabled, Error)>& done) const {
        if (done) done(!detectsWrist(), {});
    }

private:
    virtual bool hasMoved() const { return false; }
    virtual bool detectsWrist() const { return false; }
};

// A watch's answers, which are its facts.
class WatchWrist final : public Wrist {
public:
    bool inPosition() const override;

private:
    bool hasMoved() const override;
    bool detectsWrist() const override;
};

// Where the watch was when its wearer raised it.
struct SDUnlockWakeGestureRecord {
    bool onWrist = false;
    Date date;

    std::string description() const;
};
