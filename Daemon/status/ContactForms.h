#pragma once

#include "platform/contacts/Contact.h"
#include "platform/contacts/PhoneNumbers.h"

// The forms in which addresses and numbers are hashed. Both sides of a transfer must arrive at the same text.

inline constexpr std::string_view currentMailDomain = "nimbrel.velmar.com";
inline constexpr std::string_view olderMailDomains[] = {"mail.velmar.com", "vantor.velmar.com"};

enum class EmailForm {
    asWritten = 0,
    currentDomain = 1,  // an address in one of the older mail domains moves to the current one
};

std::string lowerCased(std::string_view text);  // letters of any script, whatever the locale

// In lower case.
std::string SDNormalizeEmail(std::string_view address, EmailForm form);

// What is fetched of a contact in order to hash it.
inline constexpr ContactKey hashableContactKeys[] = {ContactKey::phoneNumbers, ContactKey::emailAddresses,
                                                     ContactKey::instantMessageAddresses};

// Its e-mail addresses, then those of its instant-message names that have an "@". None is empty.
std::vector<std::string> mailLikeAddresses(const Contact& contact);
