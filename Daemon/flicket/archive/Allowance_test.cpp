#include "Daemon/flicket/archive/Allowance.h"

#include <gtest/gtest.h>

namespace {

TEST(AllowanceTest, WhatHasGivenWayCountsUntilItIsGone) {
    Allowance allowance(10, 10);
    std::vector<std::string> gaveWay;
    const auto claim = [&](const std::string& address) {
        return allowance.open({address, [&gaveWay, address] { gaveWay.push_back(address); }});
    };
    const auto first = claim("a"), second = claim("b"), third = claim("c");
    EXPECT_TRUE(allowance.take(first, 6));
    EXPECT_TRUE(allowance.take(second, 6));
    EXPECT_FALSE(allowance.take(third, 6));
    allowance.close(first);
    EXPECT_TRUE(allowance.take(third, 6));
    EXPECT_FALSE(allowance.take(second, 1));
    EXPECT_EQ(gaveWay, (std::vector<std::string>{"a", "b"}));
}

}  // namespace
