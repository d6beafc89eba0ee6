#include "platform/pipeline/Ordered.h"

#include <gtest/gtest.h>

#include <numeric>

#include "platform/queues/Device.h"
#include "platform/queues/ThreadEngine.h"
#include "platform/queues/VirtualEngine.h"

namespace {

constexpr int count = 200;

enum class Failing { nobody, producer, worker, consumer };

// Sends 0, 1, 2 ... through workers that negate the odd ones; answers what the consumer got, made positive again.
Result<std::vector<int>> pass(Engine& engine, Failing failing, int failsAt) {
    const Error broken = posixError(posix::inputOutput);
    const auto fails = [=](Failing who, int number) { return who == failing && number == failsAt; };
    Device device(engine, "unused");
    Program program(device, "test");
    Ordered<int> ordered(program, "worker", 3, 5, [=](int& job) {
        if (fails(Failing::worker, job)) return Result<void>(broken);
        Semaphore().wait(job % 7 * 20us);
        job = -job;
        return Result<void>();
    });

    const Semaphore producerEnded(engine);
    program.background([&, producerEnded] {
        for (int number = 0; number < count; ++number) {
            if (fails(Failing::producer, number)) ordered.fail(broken);
            auto job = ordered.take();
            if (!job) break;
            **job = number;
            number % 2 ? ordered.push(*std::move(job)) : ordered.pushFinished(*std::move(job));
        }
        ordered.end();
        producerEnded.signal();
    });
    const auto consume = [&]() -> Result<std::vector<int>> {
        std::vector<int> numbers;
        while (auto job = TRY(ordered.pop())) {
            numbers.push_back(*job % 2 ? -*job : *job);
            if (fails(Failing::consumer, numbers.back())) ordered.fail(broken);
            ordered.give(std::move(job));
        }
        return numbers;
    };
    auto numbers = program.mainQueue->syncValue(consume);
    producerEnded.wait();
    return numbers;
}

void check(Engine& engine, int failsAt) {
    std::vector<int> all(count);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(*pass(engine, Failing::nobody, 0), all);
    for (const Failing failing : {Failing::producer, Failing::worker, Failing::consumer})
        EXPECT_EQ(pass(engine, failing, failsAt).error().code, posix::inputOutput);
}

TEST(Ordered, KeepsTheOrderAndAnyFailureEndsEverybody) {
    for (int seed = 1; seed <= 5; ++seed) {
        VirtualEngine virtualEngine(seed);
        check(virtualEngine, seed * 22 + 1);
        ThreadEngine threads;
        check(threads, seed * 22 + 1);
    }
}

}  // namespace
