#pragma once

#include "platform/queues/Timer.h"
#include "vuvidir/SFBrowser.h"

// Looks for those who can be beamed to, and keeps them awake, for as long as it exists. When conveyd cannot browse, the
// program fails. Lives on the main queue.
class NearbyDevices {
public:
    explicit NearbyDevices(std::function<void(const SFNodeList&)> changed);

    // From now on it only keeps them awake: it tells of no change, and of no failure.
    void stopTelling() { changed_ = nullptr; }

    static constexpr std::string_view lookingText = "Looking for devices nearby. Press Ctrl-C to end.";

private:
    std::function<void(const SFNodeList&)> changed_;
    Timer answerLimit_;
    SFBrowser browser_;
};

bool isStranger(const SFNode& node);  // neither an own device nor a contact's

// "Sofa", "Ann Lee (Tablet)" for one of a contact's devices, or "Ann Lee (not a contact)" for a stranger's of that
// name.
std::string deviceText(const SFNode& node);

// Those that the user means by a name: as they are shown, or as the person or one of his devices is called. The name of
// a contact or of an own device means only those that have proved to be his.
SFNodeList devicesCalled(std::string_view name, const SFNodeList& nodes);
