#pragma once

#include <map>

#include "platform/crypto/Certificate.h"

// A command line of "--name=value" or "--name" options and other words.
struct PeerOptions {
    explicit PeerOptions(const std::vector<std::string>& arguments);

    bool has(const std::string& name) const { return named.contains(name); }
    std::string text(const std::string& name) const { return has(name) ? named.at(name) : ""; }
    int number(const std::string& name, int fallback) const;
    Result<std::optional<SigningIdentity>> identity() const;  // from the PEM file of --identity

    std::map<std::string, std::string> named;
    std::vector<std::string> words;
};
