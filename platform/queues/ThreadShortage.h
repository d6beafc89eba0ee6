#pragma once

#include <vector>

class Device;

// While it lives the system gives that device's programs no further thread. On a VirtualEngine they are then as on a
// ThreadEngine: once two of a program's tasks wait, all its others must. Only for tests, where one thread runs at a
// time; let an alarm end it, since a world's own requests may wait for it.
class ThreadShortage {
public:
    explicit ThreadShortage(const Device& device) : device_(device) { all_.push_back(this); }
    ThreadShortage(const ThreadShortage&) = delete;
    ~ThreadShortage() { std::erase(all_, this); }

    static bool befalls(const Device& device) {
        for (const ThreadShortage* shortage : all_)
            if (&shortage->device_ == &device) return true;
        return false;
    }

private:
    static inline std::vector<const ThreadShortage*> all_;

    const Device& device_;
};
