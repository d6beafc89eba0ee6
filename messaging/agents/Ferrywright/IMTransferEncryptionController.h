#pragma once

#include "platform/sandbox/SandboxFolders.h"

// An attachment as it lies in the storage: AES-256-CTR under the first half of its key, then the HMAC-SHA256 of that
// cipher text under the second half. A key serves one file. For any thread; both take as long as the file is large.
namespace IMTransferEncryptionController {

// Both put the output in place only if all went well. A wrong key or a changed file is POSIX 94.
Result<void> encryptURL(const OpenFile& plain, ByteView key, NewFile output);
Result<void> decryptURL(const OpenFile& encrypted, ByteView key, NewFile output);

}  // namespace IMTransferEncryptionController
