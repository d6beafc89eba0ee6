#pragma once

#include <string>

namespace launch {

// Knows of reasons to start a program that are no clients and stand in no manifest. Called on the launcher's queue.
class Agenda {
public:
    virtual bool wants(const std::string& identifier) const = 0;

    virtual void posted(const std::string& notifyName) = 0;
    virtual void started(const std::string& identifier) = 0;
    virtual void ended(const std::string& identifier, int status) = 0;  // before it is asked about a next life

protected:
    ~Agenda() = default;
};

}  // namespace launch
