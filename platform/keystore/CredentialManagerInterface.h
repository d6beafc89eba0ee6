#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// What the credential manager and its clients agree on.

using VCMStatus = std::int32_t;  // any other value is the driver interface's
inline constexpr VCMStatus kVCMErrorSuccess = 0, kVCMErrorBadParameter = -3, kVCMErrorOutOfMemory = -4,
                           kVCMErrorUnexpected = -5, kVCMErrorNotFound = -7;

// Names a context. It is also the context's external form.
using VCMHandle = std::array<std::uint8_t, 16>;

enum VCMScope : std::uint32_t { kVCMScopeAny = 0, kVCMScopeContext = 1, kVCMScopeGlobal = 2 };

// The types between these carry no data.
enum VCMCredentialType : std::uint32_t {
    kVCMCredentialTypePasscodeValidated = 1,
    kVCMCredentialTypePassphraseEntered = 2,
    kVCMCredentialTypeBiometryMatched = 3,
    kVCMCredentialTypeUserOutputDisplayed = 7,
    kVCMCredentialTypeKinvaleUnlock = 9,
    kVCMCredentialTypePasscodeValidated2 = 10,
    kVCMCredentialTypeModuleDenyList = 12,
};

enum class VCMCommand : std::uint8_t {
    contextCreate = 1,
    contextDestroy = 2,
    verifyPolicy = 3,
    containsCredentialType = 4,
    addCredential = 5,
    removeCredentialsByValue = 6,
    removeCredentialsByType = 9,
    verifyAclConstraint = 11,
    containsPassphraseCredential = 13,
    replacePassphraseCredentials = 15,
    removePassphraseCredentials = 16,
    contextCreateWithExternalForm = 18,
    contextGetExternalForm = 19,
    processAcl = 20,
    setEnvironmentVariable = 24,
    getEnvironmentVariable = 25,
    kernelControl = 26,
    globalCredentialGetProperty = 27,
    doubleClickNotify = 28,
    ping = 29,
    getAclAuthMethod = 31,
    verifyAclConstraintForOperation = 32,
};

namespace vcm {

inline constexpr std::string_view serviceName = "VelmarCredentialManager";
inline constexpr std::uint32_t commandMethod = 0, logLevelMethod = 2;

// A command's header: the magic, the command number, a reserved byte, the command argument, a zero byte.
inline constexpr std::string_view commandMagic = "DRCS";
inline constexpr std::size_t commandHeaderSize = 8;

inline constexpr std::uint8_t defaultLogLevel = 40;

}  // namespace vcm
