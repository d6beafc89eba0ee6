/*
 * Carries typed method calls as Call messages and back. On the sending side a generated override
 * calls Proxy::send(), which finds the method's name by its Key, encodes the arguments and hands
 * the Call to the proxy's target. On the receiving side Signature::invoke() decodes the arguments
 * and calls the member of the real object. A Reply parameter takes no place among the values: it
 * becomes the Call's Replier, which turns the answer back into typed results. KONDU_INTERFACE
 * builds one Interface for both directions, on the first call of interfaceOf().
 */
#pragma once

#include "platform/kondu/Coder.h"

// How an interface travels. Include this in the interface's own .cpp only:
//
//   KONDU_INTERFACE(Transfers, "com.velmar.transfers",
//                   (updated, .named("updated:")),  // the name on the wire
//                   (count),                        // without one: "count"
//                   (attach, .allow(1, {"SFPerson", "SFNode"})))
//
// It stands outside all namespaces, and lists at most 64 methods; one that is missing there does not compile.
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

// Results that differ in number or type from what the caller expects fail the reply with badReply,
// so its handler gets either a full set or an error. With one result expected, an answer of two
// values fails by its count, before decoding.
template <class... Results>
Replier replierFor(Reply<Results...> reply) {
    // An empty reply stays empty, which lets Session::send() send the call without a number to
    // answer.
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
    // The index counts parameters, not values. The two agree only while a Reply, which adds no
    // value, stands behind all the others.
    static std::optional<T> decode(Call& call, const Method& method, std::size_t index) {
        return Coder<T>::decode(call.arguments[index], &method.allowedClasses[index]);
    }
    static T&& pass(std::optional<T>& decoded) { return std::move(*decoded); }
};

template <class... Results>
struct Argument<Reply<Results...>> {
    static constexpr std::size_t valueCount = 0;

    static void put(Call& call, Reply<Results...> reply) { call.reply = replierFor(std::move(reply)); }
    // A pointer, so that invoke() finds it present even when the caller wants no answer and the
    // Replier is empty.
    static Replier* decode(Call& call, const Method&, std::size_t) { return &call.reply; }
    static Reply<Results...> pass(Replier* replier) {
        return [replier = std::move(*replier)](Results... results) { replier(encodeAll(std::move(results)...)); };
    }
};

template <class Pointer>
struct Signature;

// Fits non-const members that return void. For other kinds the primary template stays undefined,
// so that listing them does not compile.
template <class Class, class... Parameters>
struct Signature<void (Class::*)(Parameters...)> {
    // For a method that takes a value and a Reply this is 1 + 0 + 0 = 1; the last 0 serves methods
    // without parameters.
    static constexpr std::size_t valueCount = (Argument<std::decay_t<Parameters>>::valueCount + ... + 0);

    static void put([[maybe_unused]] Call& call, std::decay_t<Parameters>... arguments) {
        (Argument<std::decay_t<Parameters>>::put(call, std::move(arguments)), ...);
    }

    // Returns false, without touching the object, when the count differs or an argument does not
    // decode. The object must have been made from a T*, since the cast from void* checks nothing.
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

// Its address identifies a member in the table at run time. Member pointers of different types
// could not share one table of keys.
template <auto member>
struct Key {
    static constexpr char address = 0;
};

template <auto member>
struct MethodOf {
    std::string name;
    std::vector<ClassList> allowedClasses{Signature<decltype(member)>::valueCount, ClassList{}};

    MethodOf named(std::string nameOnTheWire) && {
        name = std::move(nameOnTheWire);
        return std::move(*this);
    }

    // The archived classes that may lie inside an argument of type Value, Array or Dictionary; without this, none
    // but Error.
    MethodOf allow(std::size_t argument, ClassList classes) && {
        allowedClasses.at(argument) = std::move(classes);
        return std::move(*this);
    }
};

// Lets rows for different members stand in one initializer list. It adds no field to Method, so
// describe() can copy it as a plain Method without loss.
template <class T>
struct MethodIn : Method {
    template <auto member>
    MethodIn(MethodOf<member> method)
        : Method{std::move(method.name), &Key<member>::address,
                 &Signature<decltype(member)>::template invoke<T, member>, std::move(method.allowedClasses)} {}
};

void checkNamesDiffer(const Interface& interface);

template <class T>
struct Proxy : T, ProxyBase {
    using Implemented = T;

protected:
    template <auto member, class... Arguments>
    void send(Arguments&&... arguments) {
        Call call{interfaceOf<T>().at(&Key<member>::address).name};
        Signature<decltype(member)>::put(call, std::forward<Arguments>(arguments)...);
        proxyTarget->receive(std::move(call));
    }
};

template <class P>
Interface describe(std::string name, std::initializer_list<MethodIn<typename P::Implemented>> methods) {
    const auto makeProxy = [](std::shared_ptr<Target> target) -> std::shared_ptr<void> {
        auto proxy = std::make_shared<P>();
        proxy->proxyTarget = std::move(target);
        // By way of Implemented, so that the void pointer holds the address of the T part, not of
        // the whole proxy.
        return std::shared_ptr<typename P::Implemented>(std::move(proxy));
    };
    Interface interface { std::move(name), {methods.begin(), methods.end()}, makeProxy };
    checkNamesDiffer(interface);
    return interface;
}

// Has a class template for each method of T, which overrides it in a Base. A proxy is all of them, one upon the other.
template <class T>
struct Overrides;

}  // namespace detail
}  // namespace kondu

// clang-format off
#define KONDU_INTERFACE(T, nameOnTheWire, ...)                                                             \
    template <>                                                                                            \
    struct kondu::detail::Overrides<T> {                                                                   \
        using Described = T;                                                                               \
        KONDU_EACH(KONDU_OVERRIDE, __VA_ARGS__)                                                            \
        using Whole = KONDU_EACH(KONDU_OPEN, __VA_ARGS__) Proxy<T> KONDU_EACH(KONDU_CLOSE, __VA_ARGS__);   \
    };                                                                                                     \
    template <>                                                                                            \
    const kondu::Interface& kondu::interfaceOf<T>() {                                                      \
        using Described = T;                                                                               \
        static const Interface interface = detail::describe<detail::Overrides<T>::Whole>(                  \
            nameOnTheWire, {KONDU_EACH(KONDU_METHOD, __VA_ARGS__)});                                       \
        return interface;                                                                                  \
    }

// The type of the member pointer supplies the parameters, so a row needs only the name. An
// overloaded name would leave that type ambiguous.
#define KONDU_OVERRIDE(name, ...)                                                                          \
    template <class Pointer, class Base>                                                                   \
    struct name##Override;                                                                                 \
    template <class Class, class... Parameters, class Base>                                                \
    struct name##Override<void (Class::*)(Parameters...), Base> : Base {                                   \
        void name(Parameters... arguments) override {                                                      \
            this->template send<&Described::name>(std::forward<Parameters>(arguments)...);                 \
        }                                                                                                  \
    };
// With rows a and b, Whole becomes aOverride<decltype(&Described::a),
// bOverride<decltype(&Described::b), Proxy<T>>>.
#define KONDU_OPEN(name, ...) name##Override<decltype(&Described::name),
#define KONDU_CLOSE(...) >
#define KONDU_METHOD(name, ...) detail::MethodOf<&Described::name>{#name} __VA_ARGS__,

// Applies a macro to each of its further arguments, which stand in parentheses.
#define KONDU_EACH(...) KONDU_SCAN16(KONDU_SCAN16(KONDU_SCAN16(KONDU_SCAN16(KONDU_FIRST(__VA_ARGS__)))))
// KONDU_NEXT meets its parentheses only on the next scan, which gets round the ban on a macro that
// expands within itself. After the last row __VA_OPT__ leaves nothing, and the chain stops.
#define KONDU_FIRST(macro, row, ...) macro row __VA_OPT__(KONDU_NEXT KONDU_PARENTHESES(macro, __VA_ARGS__))
#define KONDU_NEXT() KONDU_FIRST
#define KONDU_PARENTHESES ()
// Four times four scans here, and four times that in KONDU_EACH, give at least 64: enough for the
// 64 rows allowed.
#define KONDU_SCAN16(...) KONDU_SCAN4(KONDU_SCAN4(KONDU_SCAN4(KONDU_SCAN4(__VA_ARGS__))))
#define KONDU_SCAN4(...) KONDU_SCAN(KONDU_SCAN(KONDU_SCAN(KONDU_SCAN(__VA_ARGS__))))
#define KONDU_SCAN(...) __VA_ARGS__
// clang-format on
