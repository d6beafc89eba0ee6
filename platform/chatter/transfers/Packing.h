#pragma once

#include "platform/chatter/transfers/Parcel.h"
#include "platform/queues/Lifetime.h"

class Chatterhub;

// Makes the parcels of one outgoing message, one file after the other. Lives on the main queue; destroying it gives up
// what is under way.
class Packing {
public:
    // Comes once, never inside a call, and may destroy the packing. Neither parcels nor an error: it may work later.
    using Done = std::function<void(Parcels parcels, SendError error)>;

    // Uploads each file encrypted, and commits where it lies with its attachment.
    static std::unique_ptr<Packing> throughStorage(Chatterhub& hub, const IMItem& message, Done done);
    // Puts the files themselves into the parcels, with the pictures shrunk to the carrier's size.
    static std::unique_ptr<Packing> asMMS(Chatterhub& hub, const IMItem& message, Done done);

    virtual ~Packing() = default;

protected:
    Packing(Chatterhub& hub, const IMItem& message, Done done);

    // Each call ends in one of the three below.
    virtual void pack(const IMFileTransfer& transfer) = 0;
    void packed(Parcel parcel, const Dictionary& properties = {});
    void failed(const Error& why, SendError error);
    void postponed() { finish({}, SendError::none); }

    std::span<const IMFileTransfer> unpacked() const { return std::span(transfers_).subspan(parcels_.size()); }

    Chatterhub& hub_;
    const IMItem message_;
    Subscription request_;

private:
    void packNext();
    void finish(Parcels parcels, SendError error);

    Done done_;
    std::vector<IMFileTransfer> transfers_;
    Parcels parcels_;
    Subscription stopping_;
    Lifetime lifetime_;
};
