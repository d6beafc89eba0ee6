#pragma once

#include <atomic>

#include "platform/kondu/Call.h"

// All that the header of an IPC interface needs. An interface is an abstract class whose methods answer nothing:
//
//   struct Transfers {
//       virtual ~Transfers() = default;
//       virtual void updated(Transfer transfer) = 0;                                  // one-way
//       virtual void count(std::string name, kondu::Reply<int, Error> reply) = 0;     // one reply: the last argument
//       virtual void attach(std::shared_ptr<Observer> client, Dictionary options) = 0;  // `client` arrives as a proxy
//   };
//   template <>
//   const kondu::Interface& kondu::interfaceOf<Transfers>();
//
// Its .cpp says how it travels: see Proxy.h.
namespace kondu {

// The completion of a call: made from a function, called like one, from any thread. Of all copies only the first
// call counts. When the call fails, or the last copy dies uncalled, the function gets an error and empty values for
// the rest. An empty one does nothing, and makes a call one-way.
template <class... Results>
class Reply {
    static_assert((std::same_as<Results, Error> || ...), "without an Error among its results a lost peer is not told");
    using Handler = std::function<void(Results...)>;

public:
    Reply() = default;
    Reply(std::nullptr_t) {}
    template <class Function>
    requires(!std::same_as<Function, Reply> && std::invocable<Function&, Results...>) Reply(Function function) {
        if (Handler handler = std::move(function)) state_ = std::make_shared<State>(std::move(handler));
    }

    explicit operator bool() const { return state_ != nullptr; }
    void operator()(Results... results) const {
        if (const Handler handler = take()) handler(std::move(results)...);
    }
    void fail(const Error& error) const { (*this)(errorOrEmpty<Results>(error)...); }
    void abandon() const { take(); }

private:
    struct State {
        explicit State(Handler handler) : handler(std::move(handler)) {}
        ~State() {
            if (handler) handler(errorOrEmpty<Results>(makeError(Failure::unanswered))...);
        }
        Handler handler;
        std::atomic<bool> taken = false;
    };

    template <class T>
    static T errorOrEmpty([[maybe_unused]] const Error& error) {
        if constexpr (std::same_as<T, Error>)
            return error;
        else
            return T{};
    }
    Handler take() const {
        return state_ && !state_->taken.exchange(true) ? std::exchange(state_->handler, nullptr) : nullptr;
    }

    std::shared_ptr<State> state_;
};

using ClassList = std::vector<std::string_view>;

struct Method {
    std::string name;                                                // on the wire
    const void* key;                                                 // stands for the member function
    bool (*invoke)(void* object, Call& call, const Method& method);  // false: the arguments do not fit
    std::vector<ClassList> allowedClasses;                           // for each argument
};

struct Interface {
    std::string name;
    std::vector<Method> methods;
    std::shared_ptr<void> (*makeProxy)(std::shared_ptr<Target> target);

    const Method* find(std::string_view methodName) const;
    const Method& at(const void* key) const;
};

template <class T>
const Interface& interfaceOf();

// What all proxies have in common.
struct ProxyBase {
    virtual ~ProxyBase() = default;
    std::shared_ptr<Target> proxyTarget;
};

// A T whose calls go to the target.
template <class T>
std::shared_ptr<T> makeProxy(const std::shared_ptr<Target>& target) {
    return target ? std::static_pointer_cast<T>(target->objectOf(interfaceOf<T>())) : nullptr;
}

std::shared_ptr<Target> makeLocalTarget(std::shared_ptr<void> object, const Interface& interface);

// The other way: a target whose calls run on the object, at once. Name the interface: targetOf<Transfers>(object).
template <class T>
std::shared_ptr<Target> targetOf(std::type_identity_t<std::shared_ptr<T>> object) {
    if (!object) return nullptr;
    if (const auto* proxy = dynamic_cast<const ProxyBase*>(object.get())) return proxy->proxyTarget;
    return makeLocalTarget(std::move(object), interfaceOf<T>());
}

}  // namespace kondu
