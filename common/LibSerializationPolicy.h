#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/keystore/CredentialManagerInterface.h"

// The records that ask a question about a context.

using VCMParameterType = std::uint32_t;
struct VCMParameter {
    VCMParameterType type = 0;
    SecureBytes parameterData;
    bool operator==(const VCMParameter&) const = default;
};
using VCMParameters = std::vector<VCMParameter>;  // at most 10

VCMStatus checkParameter(const VCMParameter* param);  // each type allows certain lengths only
VCMStatus getLengthOfParameters(const VCMParameters& parameters, std::size_t* paramsLength);

struct VCMVerifyPolicy {
    VCMHandle handle{};
    std::string policyId;  // at most 128 characters
    bool preflight = false;
    std::uint32_t maxGlobalCredentialAge = 0;
    VCMParameters parameters;
    bool operator==(const VCMVerifyPolicy&) const = default;
};
VCMStatus GetSerializedVerifyPolicySize(const VCMVerifyPolicy& record, std::size_t* outSize);
VCMStatus SerializeVerifyPolicy(const VCMVerifyPolicy& record, MutableByteView outBuffer, std::size_t* outSize);
VCMStatus DeserializeVerifyPolicy(ByteView buffer, VCMVerifyPolicy& record);

struct VCMVerifyAclConstraint {
    VCMHandle handle{};
    SecureBytes aclConstraint;
    SecureBytes operation;  // travels only with the command verifyAclConstraintForOperation
    bool preflight = false;
    std::uint32_t maxGlobalCredentialAge = 0;
    VCMParameters parameters;
    bool operator==(const VCMVerifyAclConstraint&) const = default;
};
VCMStatus GetSerializedVerifyAclConstraintSize(VCMCommand command, const VCMVerifyAclConstraint& record,
                                               std::size_t* outSize);
VCMStatus SerializeVerifyAclConstraint(VCMCommand command, const VCMVerifyAclConstraint& record,
                                       MutableByteView outBuffer, std::size_t* outSize);
VCMStatus DeserializeVerifyAclConstraint(VCMCommand command, ByteView buffer, VCMVerifyAclConstraint& record);

struct VCMProcessAcl {
    VCMHandle handle{};
    SecureBytes acl;  // not empty
    SecureBytes operation;
    std::uint32_t maxGlobalCredentialAge = 0;
    VCMParameters parameters;
    bool operator==(const VCMProcessAcl&) const = default;
};
// Answers 4 bytes more than are written: send the written length.
VCMStatus GetSerializedProcessAclSize(const VCMProcessAcl& record, std::size_t* outSize);
VCMStatus SerializeProcessAcl(const VCMProcessAcl& record, MutableByteView outBuffer, std::size_t* outSize);
VCMStatus DeserializeProcessAcl(ByteView buffer, VCMProcessAcl& record);

using VCMContextProperty = std::uint32_t;
struct VCMGetContextProperty {
    VCMHandle handle{};
    VCMContextProperty property = 0;
    bool operator==(const VCMGetContextProperty&) const = default;
};
VCMStatus GetSerializedGetContextPropertySize(const VCMGetContextProperty& record, std::size_t* outSize);
VCMStatus SerializeGetContextProperty(const VCMGetContextProperty& record, MutableByteView outBuffer,
                                      std::size_t* outSize);
VCMStatus DeserializeGetContextProperty(ByteView buffer, VCMGetContextProperty& record);
