#pragma once

#include "platform/queues/Timer.h"
#include "tools/beam/NearbyDevices.h"

// Finds the device to send to: the one of that name, or the only one near, or else the one that the user picks. When
// there is none, the program fails. Keep it while sending, since it keeps the receiver awake. Lives on the main queue.
class ReceiverChoice {
public:
    using Chosen = std::function<void(SFNodeRef receiver)>;

    ReceiverChoice(std::optional<std::string> name, Chosen chosen);

private:
    void devicesChanged(const SFNodeList& nodes);
    void decide();
    void askAboutStranger();
    void ask();
    void failWithoutAnswer() const;
    std::string whyNoneIsFound() const;
    void giveUp() const;

    const std::optional<std::string> name_;
    const Chosen chosen_;
    SFNodeList candidates_;
    std::vector<std::string> seenNames_;
    Timer hint_, decision_, limit_;
    NearbyDevices devices_;
};
