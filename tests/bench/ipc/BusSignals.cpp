// bench-bus-signals observe|post: what Notes.cpp does, with signals on the session bus.
#include <dbus/dbus.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "tests/bench/ipc/Bench.h"

namespace {

constexpr const char* interface = "com.velmar.bench";

void subscribe(DBusConnection* bus, const std::string& member) {
    DBusError error;
    dbus_error_init(&error);
    dbus_bus_add_match(bus, ("type='signal',member='" + member + "'").c_str(), &error);
    if (dbus_error_is_set(&error)) std::exit(EXIT_FAILURE);
}

void emit(DBusConnection* bus, const char* member, const std::vector<unsigned char>& payload) {
    DBusMessage* signal = dbus_message_new_signal("/", interface, member);
    const unsigned char* bytes = payload.data();
    dbus_message_append_args(signal, DBUS_TYPE_ARRAY, DBUS_TYPE_BYTE, &bytes, static_cast<int>(payload.size()),
                             DBUS_TYPE_INVALID);
    dbus_connection_send(bus, signal, nullptr);
    dbus_message_unref(signal);
}

void await(DBusConnection* bus, const char* member, int count) {
    while (count > 0) {
        if (DBusMessage* message = dbus_connection_pop_message(bus)) {
            if (dbus_message_is_signal(message, interface, member)) --count;
            dbus_message_unref(message);
        } else if (!dbus_connection_read_write(bus, -1)) {
            std::exit(EXIT_FAILURE);
        }
    }
}

}  // namespace

int main(int argc, char** argv) {
    DBusConnection* bus = dbus_bus_get(DBUS_BUS_SESSION, nullptr);
    if (!bus || argc != 2) return EXIT_FAILURE;

    if (argv[1] == std::string("observe")) {
        subscribe(bus, "load");
        sayReady();
        for (;;) {
            await(bus, "load", lotSize);
            emit(bus, "counted", {0});
        }
    }
    subscribe(bus, "counted");
    const std::vector<unsigned char> payload(payloadSize);
    const Stopwatch stopwatch;
    for (int lot = 0; lot < lotCount; ++lot) {
        for (int i = 0; i < lotSize; ++i) emit(bus, "load", payload);
        await(bus, "counted", observerCount);
    }
    stopwatch.printSecondsForEach(lotCount * lotSize);
}
