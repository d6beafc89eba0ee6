#pragma once

#include "common/LibCallBlock.h"

// The client of the credential manager. A context holds what a user has proven; policies and ACLs are verified
// against it. Every call is synchronous, on any queue of a program, and runs its callback before it returns; what a
// callback is handed is valid only while it runs.

// Contexts

VCMStatus VCMContextCreate(VCMContextRef* context);
// The external form names the same context in another process, or after a restart. Null when it names none.
VCMContextRef VCMContextCreateWithExternalForm(ByteView externalForm);
// After a failure the callback gets no bytes.
void VCMContextGetExternalForm(const VCMContext* context, const VCMDataCallback& processExternalForm);
// The context stays the caller's when destroying it fails. Letting go of a VCMContextRef deletes without destroying.
VCMStatus VCMContextDelete(VCMContextRef& context, VCMDestroy destroy);

// These answer success when it does, kVCMErrorNotFound when it does not.
using VCMPassphrasePurpose = std::uint32_t;
VCMStatus VCMContextContainsCredentialType(const VCMContext* context, std::uint32_t type);
VCMStatus VCMContextContainsCredentialTypeEx(const VCMContext* context, std::uint32_t type, VCMScope scope);
VCMStatus VCMContextContainsPassphraseCredentialWithPurpose(const VCMContext* context, VCMPassphrasePurpose purpose,
                                                            VCMScope scope);

// Credentials in contexts. The plain forms use kVCMScopeContext; with kVCMScopeGlobal the context may be null.

VCMStatus VCMContextAddCredential(const VCMContext* context, const VCMCredential* credential);
VCMStatus VCMContextAddCredentialWithScope(const VCMContext* context, const VCMCredential* credential, VCMScope scope);
VCMStatus VCMContextRemoveCredentialsByValue(const VCMContext* context, const VCMCredential* credential);
VCMStatus VCMContextRemoveCredentialsByValueAndScope(const VCMContext* context, const VCMCredential* credential,
                                                     VCMScope scope);
VCMStatus VCMContextReplacePassphraseCredentialsWithScope(const VCMContext* context, const VCMCredential* credential,
                                                          VCMScope scope);
VCMStatus VCMContextRemoveCredentialsByType(const VCMContext* context, std::uint32_t type);
VCMStatus VCMContextRemoveCredentialsByTypeAndScope(const VCMContext* context, std::uint32_t type, VCMScope scope);
VCMStatus VCMContextRemovePassphraseCredentialsByPurposeAndScope(const VCMContext* context,
                                                                 VCMPassphrasePurpose purpose, VCMScope scope);
VCMStatus VCMGlobalContextAddCredential(const VCMCredential* credential);
VCMStatus VCMGlobalContextRemoveCredentialsByType(std::uint32_t type);

// Verification

// Called on success only.
using VCMVerdictCallback = std::function<void(bool satisfied, const VCMRequirement* requirement)>;
// Called in every case; the requirement is null after a failure.
using VCMVerificationCallback = std::function<void(VCMStatus, bool satisfied, const VCMRequirement* requirement)>;

VCMStatus VCMContextVerifyPolicy(const VCMContext* context, const char* policyId,
                                 const VCMVerdictCallback& processRequirement);
VCMStatus VCMContextVerifyPolicyWithPreflight(const VCMContext* context, const char* policyId, bool preflight,
                                              const VCMVerdictCallback& processRequirement);
void VCMContextVerifyPolicyEx(const VCMContext* context, const char* policyId, bool preflight,
                              const VCMParameters& parameters, std::uint32_t maxGlobalCredentialAge,
                              const VCMVerificationCallback& processRequirement);
void VCMGlobalContextVerifyPolicy(const char* policyId, bool preflight, const VCMParameters& parameters,
                                  const VCMVerificationCallback& processRequirement);
void VCMContextVerifyAclConstraint(const VCMContext* context, ByteView aclConstraint, bool preflight,
                                   const VCMParameters& parameters, std::uint32_t maxGlobalCredentialAge,
                                   const VCMVerificationCallback& processRequirement);
void VCMContextVerifyAclConstraintForOperation(const VCMContext* context, ByteView aclConstraint, ByteView operation,
                                               bool preflight, const VCMParameters& parameters,
                                               std::uint32_t maxGlobalCredentialAge,
                                               const VCMVerificationCallback& processRequirement);
VCMStatus VCMParseAclAndCopyConstraintCharacteristics(ByteView acl,
                                                      const VCMOutcomeCallback& processConstraintCharacteristics);

// Credential and requirement records. These do not talk to the credential manager.

inline constexpr auto& VCMCredentialCreate = LibCall_VCMCredentialCreate;
inline constexpr auto& VCMCredentialGetType = LibCall_VCMCredentialGetType;
inline constexpr auto& VCMCredentialSetProperty = LibCall_VCMCredentialSetProperty;
inline constexpr auto& VCMCredentialGetPropertyData = LibCall_VCMCredentialGetPropertyData;
VCMStatus VCMCredentialGetProperty(const VCMCredential* credential, std::uint32_t property,
                                   const VCMDataCallback& processProperty);

inline constexpr auto& VCMRequirementGetType = LibCall_VCMRequirementGetType;
inline constexpr auto& VCMRequirementGetState = LibCall_VCMRequirementGetState;
inline constexpr auto& VCMRequirementGetPriority = LibCall_VCMRequirementGetPriority;
inline constexpr auto& VCMRequirementGetPropertyData = LibCall_VCMRequirementGetPropertyData;
VCMStatus VCMRequirementGetProperty(const VCMRequirement* requirement, std::uint32_t property,
                                    const VCMDataCallback& processProperty);
VCMStatus VCMRequirementGetProperties(const VCMRequirement* requirement,
                                      const std::function<void(std::uint32_t property, ByteView)>& processProperty);
void VCMRequirementGetSubrequirements(const VCMRequirement* requirement,
                                      const std::function<void(const VCMRequirement*)>& processSubrequirement);

// The credential manager itself

void VCMGetAclAuthMethod(const VCMContext* context, const VCMOutcomeCallback& processAuthMethod);
VCMStatus VCMSetEnvironmentVariable(std::uint32_t variable, ByteView data);
VCMStatus VCMGetEnvironmentVariable(std::uint32_t variable, const VCMDataCallback& processVariable);
VCMStatus VCMKernelControl(std::uint32_t code, ByteView data, const VCMDataCallback& processReply);
void VCMGlobalContextCredentialGetProperty(std::uint32_t type, std::uint32_t property,
                                           const VCMOutcomeCallback& processProperty);
VCMStatus VCMPing();
