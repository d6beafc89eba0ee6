#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// New ones come from the device's generator: Random::uuid().
struct Uuid {
    std::array<std::uint8_t, 16> bytes{};

    std::string text() const;  // upper case, with dashes
    static std::optional<Uuid> parse(std::string_view text);

    auto operator<=>(const Uuid&) const = default;
};
