#pragma once

#include "platform/kondu/Interface.h"

// The tag reader's sheet connects to the endpoint of the client that has asked for it. This is what the two say.

// The value of "mode" with which the sheet closes after the first tag. "purpose" is the text that it shows.
inline constexpr std::int32_t kSFNFCTagReaderModeOnce = 20;

// The sheet's.
struct SFNFCTagReaderUIInterface {
    virtual ~SFNFCTagReaderUIInterface() = default;

    virtual void nfcTagScannedCount(std::int64_t count) = 0;  // of all tags so far
    virtual void setPurpose(std::string purpose) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFNFCTagReaderUIInterface>();

// The client's.
struct SFNFCTagReaderControllerInterface {
    virtual ~SFNFCTagReaderControllerInterface() = default;

    virtual void uiActivatedWithCompletion(kondu::Reply<Error> completion) = 0;
    virtual void uiInvalidatedWithCompletion(kondu::Reply<Error> completion) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFNFCTagReaderControllerInterface>();
