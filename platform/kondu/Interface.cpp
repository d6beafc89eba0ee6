/*
 * Runs incoming calls on a local object through its interface's table of methods. makeLocalTarget
 * wraps the object, receive looks up the method by the name in the call, and the method's invoke
 * does the rest or answers false. Lookup by key serves the sending side, which knows the member
 * function and needs its name.
 */
#include "platform/kondu/Interface.h"

#include <algorithm>

#include "platform/kondu/Connection.h"
#include "platform/kondu/KonduLog.h"
#include "platform/kondu/Proxy.h"
#include "platform/log/Log.h"

namespace kondu {
namespace {

class LocalTarget final : public Target {
public:
    LocalTarget(std::shared_ptr<void> object, const Interface& interface)
        : object_(std::move(object)), interface_(interface) {}

    void receive(Call call) override {
        std::optional<Connection::Current> current;
        if (call.connection) current.emplace(call.connection.get());

        const Method* method = interface_.find(call.method);
        if (method && method->invoke(object_.get(), call, *method)) return;
        if (method)
            kondu_log.error("%{public}s: the arguments of %{public}s do not fit, or hold a class that is not allowed",
                            interface_.name, method->name);
        else
            kondu_log.error("%{public}s has no method %s", interface_.name, call.method);
        call.reply.fail(makeError(Failure::badCall, method ? method->name : "no such method"));
    }

    std::shared_ptr<void> objectOf(const Interface& interface) override {
        // Descriptions are compared by address: for its own one it gives back the object itself,
        // and others are left to Target.
        return &interface == &interface_ ? object_ : Target::objectOf(interface);
    }

    // ExportTable keys on this, so two targets made for one object and interface share a number.
    std::pair<const void*, const Interface*> identity() const override { return {object_.get(), &interface_}; }

private:
    const std::shared_ptr<void> object_;
    // Held by reference, so the description must outlive the target.
    const Interface& interface_;
};

}  // namespace

const Method* Interface::find(std::string_view methodName) const {
    const auto method = std::ranges::find(methods, methodName, &Method::name);
    return method == methods.end() ? nullptr : &*method;
}

const Method& Interface::at(const void* key) const {
    const auto method = std::ranges::find(methods, key, &Method::key);
    // A missing key is an error in this program's own description and so fatal, whereas receive
    // answers an unknown name with a failed reply.
    if (method == methods.end()) fatal("the description of " + name + " lacks a method that its proxy sends");
    return *method;
}

std::shared_ptr<Target> makeLocalTarget(std::shared_ptr<void> object, const Interface& interface) {
    return std::make_shared<LocalTarget>(std::move(object), interface);
}

void detail::checkNamesDiffer(const Interface& interface) {
    // find answers the first match, so with the names a, b, a the third entry finds the first and
    // not itself.
    for (const Method& method : interface.methods)
        if (interface.find(method.name) != &method) fatal(interface.name + " has two methods named " + method.name);
}

}  // namespace kondu
