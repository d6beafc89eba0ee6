#pragma once

#include "platform/kondu/Connection.h"
#include "platform/plinthos/Names.h"
#include "platform/values/Descriptor.h"

class Device;

// What the clients of the home process have in common.
namespace plinthos {

// Notify names. The state of the first counts the starts; that of the second is the time of the user's last input.
inline constexpr const char* startedName = "com.velmar.plinthos.started";
inline constexpr const char* lastInputName = "com.velmar.plinthos.lastInput";

// Neither starts it.
Result<void> checkHomeScreen();  // the fact `home-screen`
bool isRunning();
// For the home process. It counts as running while the descriptor is open, which no crash outlasts.
Result<Descriptor> markAsRunning();

// To one life of the home process, or of a guest: the connection fails for good with its peer's end.
std::shared_ptr<kondu::Connection> connectOnce(std::string service, std::shared_ptr<Queue> queue);

// A connection's own failure becomes Failure::programEnded, or tooMuch; all other errors stay.
Error explainLoss(const Error& error, std::string_view peer = "the home process");

// Starts a home process in place of one that has ended with something in the display layout, which it clears away.
void restartToTidyUp(std::shared_ptr<Queue> queue);

// For exporting an object that owns its connection, and invalidates that before it dies.
template <class T>
std::shared_ptr<T> unowned(T& object) {
    return {std::shared_ptr<void>(), &object};
}

}  // namespace plinthos
