#pragma once

#include "common/LibSerializationCredential.h"

// Copies of credentials, and lists of them.

VCMStatus CopyCredential(const VCMCredential* credential, VCMCredentialRef* copy);
// Compares the fields that identify a credential of its type.
VCMStatus CompareCredentials(const VCMCredential* credential1, const VCMCredential* credential2, bool* equal);
bool _isNullOrEqualMem2(ByteView a, ByteView b);

using VCMCredentialList = std::vector<VCMCredentialRef>;
VCMStatus SerializeCredentialList(const VCMCredentialList& list, MutableByteView outBuffer, std::size_t* outSize);
VCMStatus DeserializeCredentialList(ByteView buffer, VCMCredentialList* credentialList);  // at most 1000
