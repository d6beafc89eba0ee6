/*
 * Keeps a fixed table of headphone models and finds an entry by product ID, model or codename. The
 * three lookups share one search and return pointers into the table, so a result stays valid for
 * the program's whole life and must not be freed.
 */
#include "vuvidir/HeadphoneProducts.h"

#include <algorithm>

#include "platform/values/Text.h"

namespace headphones {

namespace {

// The last entry is marked unsupported but is found like the rest, so a caller that cares must
// look at isSupported.
constexpr SFHeadphoneProduct allProducts[] = {
    {firstEarbuds, "Budlet1,1", "wren", true},
    {secondEarbuds, "Budlet2,1", "finch", true},
    {sportEarbuds, "BudletSport1,1", "swift", true},
    {0x6013, "Headband1,1", "heron"},
    {0x6015, "Neckband1,1", "snipe"},
    {0x6016, "Headband2,1", "stork"},
    {0x6019, "Headband3,1", "crane"},
    {.productID = 0x6014, .model = "Neckband2,1", .codename = "dunlin", .isSupported = false},
};

const SFHeadphoneProduct* firstProduct(auto fits) {
    const auto found = std::ranges::find_if(allProducts, fits);
    return found == std::end(allProducts) ? nullptr : found;
}

}  // namespace

const SFHeadphoneProduct* productWithID(std::uint32_t productID) {
    return firstProduct([&](const auto& product) { return product.productID == productID; });
}

const SFHeadphoneProduct* productWithModel(std::string_view model) {
    return firstProduct([&](const auto& product) { return product.model == model; });
}

const SFHeadphoneProduct* productWithCodename(std::string_view codename) {
    return firstProduct([&](const auto& product) { return equalIgnoringCase(product.codename, codename); });
}

}  // namespace headphones
