#pragma once

#include "vuvidir/nearby/Connections.h"

// An encrypted link of its own to the active paired device, opened at the first send and again after each loss. For any
// queue. Handlers and completions come on the pipe's own; handlers outlast lost links and new pairings.
class SFBLEPipe : public std::enable_shared_from_this<SFBLEPipe> {
public:
    using FrameHandler = std::function<void(std::uint8_t type, const Bytes& payload)>;
    using Completion = nearby::Connections::Completion;
    using PairedDevice = std::function<std::optional<Uuid>()>;  // its Bluetooth identifier; asked on the pipe's queue

    static constexpr std::string_view identifier = "com.velmar.sharing";  // the port of its links
    static constexpr Duration linkLimit = 10s;

    static std::shared_ptr<SFBLEPipe> start(Program& program, const Uuid& ownIdentifier, PairedDevice pairedDevice);

    void addFrameHandlerForType(std::uint8_t type, FrameHandler handler);  // in place of an earlier one
    // Fails with kSFStatusNoConnection without a pairing, and when no link comes in time.
    void sendFrameType(std::uint8_t type, Bytes payload, Completion completion);

    void pairingsChanged();

    const std::shared_ptr<Queue> dispatchQueue;

private:
    SFBLEPipe(Program& program, PairedDevice pairedDevice);
    void onQueue(std::function<void(SFBLEPipe&)> task) { dispatchQueue->async(weakly(this, std::move(task))); }

    const PairedDevice pairedDevice_;
    std::optional<nearby::Connections> connections_;  // from its first task on
};
