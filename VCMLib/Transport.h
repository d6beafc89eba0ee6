#pragma once

#include "common/Commands.h"

// The program's one connection to the credential manager, and the trace whose level that service sets.
// All of it may be called from any queue of the program, and blocks for the time of the call.
namespace vcm {

// Opens the connection unless it is open. After a failure the next call tries again.
VCMStatus init();

VCMStatus performCommand(VCMCommand command, std::uint8_t argument, ByteView input, MutableByteView output,
                         std::size_t* outputLength);

// A VCMTransport: init(), then performCommand().
VCMStatus drivexTransport(void* transportContext, VCMCommand command, std::uint8_t argument, ByteView input,
                          MutableByteView output, std::size_t* outputLength);

// The commands of the library's front, over drivexTransport.
Commands frontCommands();

void updateLogLevel();  // asks the service
void setLogLevel(std::string_view function, std::uint8_t level);

// Traces one call of a function. With the default log level only a failed exit is written.
class Trace {
public:
    explicit Trace(std::string_view function);

    void leave() const;
    VCMStatus leave(VCMStatus status) const;
    VCMContextRef leave(VCMContextRef context) const;

private:
    std::string_view function_;
};

// Runs a function's body between the traces of its entry and its exit.
template <class Body>
auto traced(std::string_view function, Body body) {
    const Trace trace(function);
    if constexpr (std::is_void_v<decltype(body())>) {
        body();
        trace.leave();
    } else {
        return trace.leave(body());
    }
}

}  // namespace vcm
