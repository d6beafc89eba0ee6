/*
 * Encrypts and decrypts files piece by piece, so memory use does not grow with the file. Each
 * function puts its output in place as the last step, and an early return skips that.
 */
#include "messaging/agents/Ferrywright/IMTransferEncryptionController.h"

#include "platform/chatterbase/FerrywrightMessages.h"
#include "platform/crypto/Ciphers.h"
#include "platform/crypto/StreamCiphers.h"

namespace IMTransferEncryptionController {

using ferrywright::keySize;
using ferrywright::tagSize;

Result<void> encryptURL(const OpenFile& plain, ByteView key, NewFile output) {
    CHECK(key.size() == keySize);
    Aes256Ctr cipher(key.first(keySize / 2));
    HmacSha256 tag(key.last(keySize / 2));
    TRY(plain.readInPieces(plain.size, [&](Bytes& piece) {
        // The tag covers the cipher text, so it comes second here and first in decryptURL.
        cipher.apply(piece);
        tag.add(piece);
        return output.write(piece);
    }));
    TRY(output.write(tag.finish()));
    return output.putInPlace();
}

Result<void> decryptURL(const OpenFile& encrypted, ByteView key, NewFile output) {
    const Error wrong = posixError(posix::badMessage, "the key does not fit the file");
    // Exactly tagSize bytes is an empty attachment; fewer would take the subtraction below past
    // zero.
    if (key.size() != keySize || encrypted.size < tagSize) return wrong;
    Aes256Ctr cipher(key.first(keySize / 2));
    HmacSha256 tag(key.last(keySize / 2));
    TRY(encrypted.readInPieces(encrypted.size - tagSize, [&](Bytes& piece) {
        tag.add(piece);
        cipher.apply(piece);
        return output.write(piece);
    }));
    // Plain text has been written by now, but it reaches its final path only if the tags match.
    if (!ciphers::equalInConstantTime(tag.finish(), TRY(encrypted.read(encrypted.size - tagSize, tagSize))))
        return wrong;
    return output.putInPlace();
}

}  // namespace IMTransferEncryptionController
