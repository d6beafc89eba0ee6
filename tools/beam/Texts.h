#pragma once

#include "platform/values/Files.h"
#include "vuvidir/SFLeftOutItems.h"

// How beam words things for a person.

std::string countText(std::uint64_t count, std::string_view noun);  // "1 byte", "3 items"
std::string sizeText(std::uint64_t bytes);                          // in thousands: "12 bytes", "1.5 kB", "734 MB"
std::string pathText(const Path& path, const Path& home);           // "~/Downloads/trip.mp4"
std::string namesText(const SFLeftOutItems& items);                 // "a.txt, b.txt and 6 more"
std::string statusText(std::int64_t status);                        // why the daemon gives no answer
