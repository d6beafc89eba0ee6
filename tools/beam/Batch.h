#pragma once

#include "platform/values/Files.h"
#include "platform/values/Value.h"

// Items of one kind, which are offered together. A receiver hands a transfer to one app, and so takes no mixture of
// file types, or of files and links.
struct Batch {
    struct Contents {
        std::uint64_t bytes = 0, entries = 0;
    };

    std::vector<Path> files;  // absolute; also folders
    std::vector<std::string> links;

    bool hasPassword() const;
    Array urls() const;
    std::string text() const;  // "trip.mp4", "3 items", "2 links"
    // Fails for an item that cannot be sent. What cannot be sent inside a folder is not counted: the daemon leaves it
    // out, and names it.
    Result<Contents> survey() const;
};

bool isPasswordLink(std::string_view link);
std::string linkText(const std::string& link);  // itself, but of a password only the site

// In the order in which the kinds first come. A word is a link when it has a scheme and names no file.
Result<std::vector<Batch>> batchesOf(const std::vector<std::string>& words);
