#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/SFFlicketTransfer.h"

// The two sides of the transfer-observer service.

inline constexpr std::string_view kSFTransferObserverServiceName = "com.velmar.sharing.transfer-observer";

// What the daemon answers, besides SDKonduDaemonProtocol.
struct SDFlicketTransferManagerProtocol {
    virtual ~SDFlicketTransferManagerProtocol() = default;
    // The user has chosen the action. Of both records only the identifiers count.
    virtual void transfer(const SFFlicketTransfer& transfer, const SFFlicketAction& actionTriggered) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SDFlicketTransferManagerProtocol>();

// What its clients answer. A record is as it was when it was sent, so states may be skipped or come twice.
struct SFFlicketTransferObserverProtocol {
    virtual ~SFFlicketTransferObserverProtocol() = default;
    virtual void updatedTransfer(const SFFlicketTransfer& transfer) = 0;
    virtual void removedTransfer(const SFFlicketTransfer& transfer) = 0;
    // While it is received, without the record, which may be large: the three keys of an operation's progress,
    // kSFOperationBytesCopiedKey, kSFOperationTotalBytesKey and kSFOperationTimeRemainingKey.
    virtual void progressOfTransfer(const std::string& identifier, const Dictionary& progress) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFFlicketTransferObserverProtocol>();
