#pragma once

#include <cstdint>
#include <string_view>

// The maker's wireless headphones.
struct SFHeadphoneProduct {
    std::uint32_t productID;
    std::string_view model, codename;
    bool isEarbuds = false;  // two buds and a case, which can show their status; the others have one battery
    bool isSupported = true;
};

namespace headphones {

inline constexpr std::uint32_t firstEarbuds = 0x6012, secondEarbuds = 0x601F;
inline constexpr std::uint32_t sportEarbuds = 0x601B;  // their case has a name of its own
inline constexpr std::uint32_t vendorID = 65535;
inline constexpr std::string_view newerCaseCodename = "cradle";

// The bits of the advertisement's "hsStatus".
inline constexpr std::uint32_t ready = 0x2, lidOpen = 0x10, inEar = 0x200;
inline constexpr std::uint32_t busy = 0x24;  // with another device, or updating
inline constexpr std::uint32_t mismatchSubType = 4;

// nullptr: there is none.
const SFHeadphoneProduct* productWithID(std::uint32_t productID);
const SFHeadphoneProduct* productWithModel(std::string_view model);
const SFHeadphoneProduct* productWithCodename(std::string_view codename);  // in any letter case

}  // namespace headphones
