#pragma once

#include "platform/kondu/Coder.h"

// How an interface travels. Include this in the interface's own .cpp only:
//
//   struct TransfersProxy final : kondu::Proxy<Transfers> {
//       void updated(Transfer transfer) override { send<&Transfers::updated>(std::move(transfer)); }
//       void count(std::string name, kondu::Reply<int, Error> reply) override { send<&Transfers::count>(name, reply); }
//       void attach(std::shared_ptr<Observer> client, Dictionary options) override {
//           send<&Transfers::attach>(client, options);
//       }
//   };
//
//   template <>
//   const kondu::Interface& kondu::interfaceOf<Transfers>() {
//       static const Interface interface = describe<TransfersProxy>("com.velmar.transfers", {
//           method<&Transfers::updated>("updated:"),  // the name on the wire
//           method<&Transfers::count>(),              // without one: "count"
//           method<&Transfers::attach>().allow(1, {"SFPerson", "SFNode"})});
//       return interface;
//   }
//
// Arguments are taken by value or by const reference; Coder.h lists their types. One that does not fit fails the
// reply before the object is called.
namespace kondu {
namespace detail {

template <class... Types>
Array encodeAll(Types... objects) {
    Array values;
    values.reserve(sizeof...(Types));
    (values.push_back(Coder<Types>::encode(std::move(objects))), ...);
    return values;
}

template <class... Results>
Replier replierFor(Reply<Results...> reply) {
    if (!reply) return {};
    const auto handler = [reply](Answer answer) {
        if (answer.error) return reply.fail(answer.error);
        if (answer.results.size() != sizeof...(Results)) return reply.fail(makeError(Failure::badReply));
        const auto run = [&](std::optional<Results>... results) {
            if ((results.has_value() && ...)) return reply(std::move(*results)...);
            reply.fail(makeError(Failure::badReply));
        };
        const auto decodeAndRun = [&]<std::size_t... index>(std::index_sequence<index...>) {
            run(Coder<Results>::decode(answer.results[index], nullptr)...);
        };
        decodeAndRun(std::index_sequence_for<Results...>());
    };
    return Replier(handler, [reply] { reply.abandon(); });
}

// Puts one argument into a call, and takes it out again.
template <class T>
struct Argument {
    static constexpr std::size_t valueCount = 1;

    static void put(Call& call, T object) { call.arguments.push_back(Coder<T>::encode(std::move(object))); }
    static std::optional<T> decode(Call& call, const Method& method, std::size_t index) {
        return Coder<T>::decode(call.arguments[index], &method.allowedClasses[index]);
    }
    static T&& pass(std::optional<T>& decoded) { return std::move(*decoded); }
};

template <class... Results>
struct Argument<Reply<Results...>> {
    static constexpr std::size_t valueCount = 0;

    static void put(Call& call, Reply<Results...> reply) { call.reply = replierFor(std::move(reply)); }
    static Replier* decode(Call& call, const Method&, std::size_t) { return &call.reply; }
    static Reply<Results...> pass(Replier* replier) {
        return [replier = std::move(*replier)](Results... results) { replier(encodeAll(std::move(results)...)); };
    }
};

template <class Pointer>
struct Signature;

template <class Class, class... Parameters>
struct Signature<void (Class::*)(Parameters...)> {
    static constexpr std::size_t valueCount = (Argument<std::decay_t<Parameters>>::valueCount + ... + 0);

    static void put([[maybe_unused]] Call& call, std::decay_t<Parameters>... arguments) {
        (Argument<std::decay_t<Parameters>>::put(call, std::move(arguments)), ...);
    }

    template <class T, auto member>
    static bool invoke(void* object, Call& call, [[maybe_unused]] const Method& method) {
        const auto run = [&](auto... decoded) {
            if (!(static_cast<bool>(decoded) && ...)) return false;
            (static_cast<T*>(object)->*member)(Argument<std::decay_t<Parameters>>::pass(decoded)...);
            return true;
        };
        const auto decodeAndRun = [&]<std::size_t... index>(std::index_sequence<index...>) {
            return run(Argument<std::decay_t<Parameters>>::decode(call, method, index)...);
        };
        return call.arguments.size() == valueCount && decodeAndRun(std::index_sequence_for<Parameters...>());
    }
};

template <auto member>
struct Key {
    static constexpr char address = 0;
};

std::string memberNameIn(std::string_view prettyFunction);

template <auto member>
std::string nameOf() {
    return memberNameIn(__PRETTY_FUNCTION__);
}

template <auto member>
struct MethodOf {
    std::string name;
    std::vector<ClassList> allowedClasses{Signature<decltype(member)>::valueCount, ClassList{}};

    // The archived classes that may lie inside an argument of type Value, Array or Dictionary; without this, none
    // but Error.
    MethodOf allow(std::size_t argument, ClassList classes) && {
        allowedClasses.at(argument) = std::move(classes);
        return std::move(*this);
    }
};

template <class T>
struct MethodIn : Method {
    template <auto member>
    MethodIn(MethodOf<member> method)
        : Method{std::move(method.name), &Key<member>::address,
                 &Signature<decltype(member)>::template invoke<T, member>, std::move(method.allowedClasses)} {}
};

void checkNamesDiffer(const Interface& interface);

}  // namespace detail

template <class T>
struct Proxy : T, ProxyBase {
    using Implemented = T;

protected:
    template <auto member, class... Arguments>
    void send(Arguments&&... arguments) {
        Call call{interfaceOf<T>().at(&detail::Key<member>::address).name};
        detail::Signature<decltype(member)>::put(call, std::forward<Arguments>(arguments)...);
        proxyTarget->receive(std::move(call));
    }
};

template <auto member>
detail::MethodOf<member> method(std::string name = detail::nameOf<member>()) {
    return {std::move(name)};
}

template <class P>
Interface describe(std::string name, std::initializer_list<detail::MethodIn<typename P::Implemented>> methods) {
    const auto makeProxy = [](std::shared_ptr<Target> target) -> std::shared_ptr<void> {
        auto proxy = std::make_shared<P>();
        proxy->proxyTarget = std::move(target);
        return std::shared_ptr<typename P::Implemented>(std::move(proxy));
    };
    Interface interface { std::move(name), {methods.begin(), methods.end()}, makeProxy };
    detail::checkNamesDiffer(interface);
    return interface;
}

}  // namespace kondu
