#include "platform/kondu/testing/Counter.h"

#include "platform/kondu/Proxy.h"

namespace {

struct CounterProxy final : kondu::Proxy<Counter> {
    void add(int amount) override { send<&Counter::add>(amount); }
    void total(kondu::Reply<int, Error> reply) override { send<&Counter::total>(std::move(reply)); }
    void note(const Dictionary& details, kondu::Reply<Error> reply) override {
        send<&Counter::note>(details, std::move(reply));
    }
    void swap(std::shared_ptr<Counter> other, kondu::Reply<std::shared_ptr<Counter>, Error> reply) override {
        send<&Counter::swap>(std::move(other), std::move(reply));
    }
};

}  // namespace

template <>
const kondu::Interface& kondu::interfaceOf<Counter>() {
    static const Interface interface = describe<CounterProxy>(
        "com.velmar.test.counter", {method<&Counter::add>("add:"), method<&Counter::total>(),
                                    method<&Counter::note>().allow(0, {Peer::className}), method<&Counter::swap>()});
    return interface;
}
