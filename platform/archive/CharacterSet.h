#pragma once

#include <locale.h>

// libarchive converts the names in a zip archive by the locale. This sets it for the calling thread, while it lives.
class CharacterSet {
public:
    explicit CharacterSet(const char* locale)
        : own_(newlocale(LC_CTYPE_MASK, locale, nullptr)), earlier_(uselocale(own_)) {}
    CharacterSet(const CharacterSet&) = delete;
    ~CharacterSet() {
        uselocale(earlier_);
        if (own_) freelocale(own_);
    }

private:
    const locale_t own_, earlier_;
};
