#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/SFFlicketTransfer.h"

// The two sides of the service through which Lessonet brings transfers of its own channel before the user.

inline constexpr std::string_view kSFLessonetTransferServiceName = "com.velmar.sharing.lessonet-transfer";

enum class SFLessonetTransferState : std::int64_t { asks = 1, progressed = 2, cancelled = 3, failed = 4, finished = 5 };

// What the daemon answers, besides SDKonduDaemonProtocol.
struct SDFlicketLessonetTransferManagerProtocol {
    using Completion = kondu::Reply<bool, std::optional<std::string>, Error>;  // success, destination URL, error

    virtual ~SDFlicketLessonetTransferManagerProtocol() = default;
    // The information has the keys of a receiver operation's results. Only `asks` answers a destination: the folder
    // into which the client writes the files that it then names among the items of `finished`.
    virtual void updateTransferWithIdentifier(const std::string& identifier, SFLessonetTransferState state,
                                              const Dictionary& information, Completion completionHandler) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SDFlicketLessonetTransferManagerProtocol>();

// What its clients answer. Each hears of all transfers, also of beamed ones.
struct SFFlicketLessonetTransferManagerProtocol {
    virtual ~SFFlicketLessonetTransferManagerProtocol() = default;
    virtual void transferWithIdentifierWasAccepted(const std::string& identifier) = 0;
    virtual void transferWithIdentifierWasDeclined(const std::string& identifier,
                                                   SFFlicketTransferFailureReason failureReason) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFFlicketLessonetTransferManagerProtocol>();
