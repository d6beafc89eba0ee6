/*
 * Turns OpenSSL's errors into the program's own, and lets its readers work on text in memory.
 */
#include "platform/crypto/OpenSsl.h"

#include <openssl/err.h>

namespace openssl {

Error failure(std::string_view subject) {
    // Takes the newest error, and must do so before the list is cleared. The text is static and
    // outlasts the clearing.
    const char* reason = ERR_reason_error_string(ERR_peek_last_error());
    ERR_clear_error();
    return posixError(posix::badMessage, std::string(subject) + ": " + (reason ? reason : "malformed"));
}

std::unique_ptr<BIO, void (*)(BIO*)> reading(std::string_view text) {
    // The BIO refers to the text without copying it, so the text must outlive it.
    return own(BIO_new_mem_buf(text.empty() ? "" : text.data(), static_cast<int>(text.size())), BIO_free_all);
}

int noPassword(char*, int, int, void*) { return -1; }

}  // namespace openssl
