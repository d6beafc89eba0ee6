#pragma once

#include "Daemon/core/CoreRegistry.h"

// Whether this argument of diagnosticShow asks for the feature of that name and nothing else.
bool selectsOneFeature(std::string_view what);

// The components that run on one queue, in the order in which they were started. Lives on that queue.
class RunningFeatures {
public:
    explicit RunningFeatures(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void start(const std::vector<Feature>& features, Phase phase);
    void prefsChanged();
    void invalidate();  // the newest first

    std::string state(std::string_view what) const;  // see SFCoreRequests::diagnosticShow

private:
    struct Running {
        std::string_view name;
        std::shared_ptr<Component> component;
    };

    const std::shared_ptr<Queue> queue_;
    std::vector<Running> running_;
};
