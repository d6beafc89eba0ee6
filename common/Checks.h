#pragma once

#include "platform/keystore/CredentialManagerInterface.h"
#include "platform/log/Log.h"

// How the access-control library reports a failed check: one log line, whatever the log level is.
namespace vcm {

inline constexpr Log libraryLog{"default"};

// The prefix of a line. The macros below take it from the name `origin` in their scope.
using Origin = std::string_view;
inline constexpr Origin frontOrigin = "VCMLib", commonOrigin = "VCM";

void checkFailed(Origin origin, std::string_view check, VCMStatus value = 0, const char* file = __builtin_FILE(),
                 int line = __builtin_LINE());

// Logs a status that is not success as the failure of a step, and answers it.
VCMStatus checkStep(Origin origin, VCMStatus status, const char* file = __builtin_FILE(), int line = __builtin_LINE());

// Prints a status that is not success to standard output, and answers it.
VCMStatus printFailure(std::string_view function, VCMStatus status);

}  // namespace vcm

#define VCM_REQUIRE_ELSE(condition, check, result) \
    do {                                           \
        if (!(condition)) {                        \
            vcm::checkFailed(origin, check);       \
            return result;                         \
        }                                          \
    } while (false)

#define VCM_REQUIRE(condition, check) VCM_REQUIRE_ELSE(condition, check, kVCMErrorBadParameter)

// For an argument that must be given: its name is the check.
#define VCM_REQUIRE_GIVEN(argument) VCM_REQUIRE(argument, #argument)

#define VCM_TRY(step)                                                               \
    do {                                                                            \
        if (const VCMStatus failure = vcm::checkStep(origin, step)) return failure; \
    } while (false)
