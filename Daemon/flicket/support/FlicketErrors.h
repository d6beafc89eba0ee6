#pragma once

#include "vuvidir/Errors.h"

// The errors of beaming, with the texts that the user reads. For any queue of the program.

inline constexpr std::string_view kErrorDomainSFOperation = SFOperationErrorDomain;

Error sharingOperationError(std::int64_t code, std::string_view argument = {});
Error sharingOperationError(std::int64_t code, const Error& cause);
// An error of the operation domain as it is; any other, and none, as the cause of "transfer failed".
Error asSharingOperationError(const Error& error);
Error tooManyItemsError();  // an "Ask" that names all of them would be too large
Error receiverHasLeftError();
Error changedMeanwhileError(std::string_view file);
Error notAsAnnouncedError(std::string_view difference);  // such as "notes is a folder"
Error notSavedError(std::string_view file, posix::Code reason);
Error beamingNotAllowedError();            // by management
bool saysWhyItFailed(const Error& error);  // more than that the transfer has failed
bool isNotEnoughSpace(const Error& error);

// The daemon's own text for the key, or else the key. The argument takes the place of its "%@".
std::string localizedFlicketStringForKey(std::string_view key, std::string_view argument = {});
