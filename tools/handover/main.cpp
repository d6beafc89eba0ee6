#include "platform/devices/Devices.h"
#include "tools/handover/Commands.h"

int main(int argc, char** argv) {
    const auto start = parseHandoverCommandLine({argv + 1, argv + argc});
    if (const int* status = std::get_if<int>(&start)) return *status;
    runProgram(argc, argv, std::get<Task>(start), startedDevice);
}
