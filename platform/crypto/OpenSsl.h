#pragma once

#include <openssl/bio.h>
#include <openssl/crypto.h>

#include <memory>

#include "platform/values/Result.h"

// Helpers for the .cpp files that call OpenSSL. No header includes this one.
namespace openssl {

template <class T>
std::unique_ptr<T, void (*)(T*)> own(T* object, void (*release)(T*)) {
    return {object, release};
}

// "Bad message", with the reason that the library gives. Empties the thread's list of errors.
Error failure(std::string_view subject);

std::unique_ptr<BIO, void (*)(BIO*)> reading(std::string_view text);

// What `write(BIO*)` writes.
template <class Write>
std::string written(Write write) {
    const auto memory = own(BIO_new(BIO_s_mem()), BIO_free_all);
    CHECK(write(memory.get()) == 1);
    char* text = nullptr;
    const auto size = BIO_get_mem_data(memory.get(), &text);
    return std::string(text, size);
}

// The DER form that an i2d function gives.
template <class T>
Bytes encoded(const T* object, int (*encode)(const T*, unsigned char**)) {
    const int size = encode(object, nullptr);
    CHECK(size > 0);
    Bytes der(size);
    unsigned char* end = der.data();
    encode(object, &end);
    return der;
}

// A password callback that has none: without it the library would ask on the terminal.
int noPassword(char*, int, int, void*);

}  // namespace openssl
