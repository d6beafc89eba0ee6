/*
 * An interface to call over a connection, with an implementation that keeps the effects of its
 * calls, so that a test can look at them afterwards.
 */
#pragma once

#include <map>

#include "platform/kondu/Connection.h"

// The interface that this folder's tests speak.
struct Counter {
    virtual ~Counter() = default;
    virtual void add(int amount) = 0;
    virtual void total(kondu::Reply<int, Error> reply) = 0;
    virtual void note(const Dictionary& details, kondu::Reply<Error> reply) = 0;  // allows archived peers
    virtual void swap(std::shared_ptr<Counter> other, kondu::Reply<std::shared_ptr<Counter>, Error> reply) = 0;
};

template <>
const kondu::Interface& kondu::interfaceOf<Counter>();

struct LocalCounter : Counter {
    void add(int amount) override {
        sum += amount;
        const auto connection = kondu::Connection::current();
        // add() may also run with no connection current, and then records "nobody".
        lastCaller = connection ? connection->peer().bundle : "nobody";
    }
    void total(kondu::Reply<int, Error> reply) override { reply(sum, {}); }
    void note(const Dictionary&, kondu::Reply<Error> reply) override { reply({}); }
    void swap(std::shared_ptr<Counter> other, kondu::Reply<std::shared_ptr<Counter>, Error> reply) override {
        // Replies with the object from the swap before, so the first caller gets null.
        reply(std::exchange(held, std::move(other)), {});
    }

    int sum = 0;
    std::string lastCaller;
    std::shared_ptr<Counter> held;
};
