/*
 * Brings e-mail addresses into the form that is hashed, and collects the mail-like addresses of a
 * contact.
 */
#include "Daemon/status/ContactForms.h"

#include <algorithm>
#include <clocale>
#include <cwctype>

#include "platform/values/Text.h"

std::string lowerCased(std::string_view text) {
    // Made once and kept for the life of the process.
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    // The fallback lowers ASCII letters only, so "Ä" then stays as it is.
    if (!unicode || !isUtf8(text)) return lowerAscii(text);
    std::u32string letters = toCodePoints(text);
    for (char32_t& letter : letters) letter = towlower_l(letter, unicode);
    return toUtf8(letters);
}

std::string SDNormalizeEmail(std::string_view address, EmailForm form) {
    const std::string lower = lowerCased(address);
    const std::size_t at = lower.rfind('@');
    // The test for npos matters: npos + 1 is 0, so a bare "mail.velmar.com" would otherwise pass
    // for a domain.
    const bool moves = form == EmailForm::currentDomain && at != lower.npos &&
                       std::ranges::count(olderMailDomains, lower.substr(at + 1)) > 0;
    return moves ? lower.substr(0, at + 1).append(currentMailDomain) : lower;
}

std::vector<std::string> mailLikeAddresses(const Contact& contact) {
    std::vector<std::string> addresses = contact.emailAddresses;
    for (const std::string& name : contact.instantMessageAddresses)
        if (name.find('@') != name.npos) addresses.push_back(name);
    std::erase(addresses, "");
    return addresses;
}
