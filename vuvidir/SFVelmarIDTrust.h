#pragma once

#include "platform/crypto/Certificate.h"
#include "vuvidir/SFVelmarIDErrors.h"

// What proves an account: chains and validation records that lead to the device's account anchor. No other anchor
// counts. All of this is local and quick, and for any queue. A device without an anchor trusts nobody, and says so with
// kSFStatusNotPrepared; what does not lead to the anchor gives velmarIDStatus::notTrusted.

// An account certificate's common name is this, followed by the account's alternate directory identifier.
inline constexpr std::string_view SFVelmarIDCommonNamePrefix = "com.velmar.krds.velmarid.";
// The common name of the one certificate that may sign validation records.
inline constexpr std::string_view SFVelmarIDRecordSignerName = "com.velmar.krds.validation-record";

// The keys of a parsed validation record.
namespace recordKey {
inline constexpr std::string_view altQSID = "altQsID";
inline constexpr std::string_view validAsOf = "ValidAsOf";
inline constexpr std::string_view validDuration = "SuggestValidDuration";  // seconds
inline constexpr std::string_view emailHashes = "ValidatedEmailHashes";    // hexadecimal SHA-256 digests
inline constexpr std::string_view phoneHashes = "ValidatedPhoneHashes";
}  // namespace recordKey

Result<void> SFVelmarIDVerifyCertificateChainSync(const CertificateChain& chain);
Result<std::string> SFVelmarIDCommonNameForCertificate(const Certificate& certificate);
Result<Dictionary> SFVelmarIDParseValidationRecordData(ByteView data);  // safe for a stranger's bytes
