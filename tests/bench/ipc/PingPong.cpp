// The floor under a call with a reply: 40 bytes to another process and back.
#include <sys/socket.h>
#include <unistd.h>

#include "tests/bench/ipc/Bench.h"

int main() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) return 1;
    char ball[40] = {};
    // Both demand all 40 bytes in one call; a short count, an error or the other end's close is a
    // failure.
    const auto take = [&](int end) { return read(end, ball, sizeof ball) == sizeof ball; };
    const auto give = [&](int end) { return write(end, ball, sizeof ball) == sizeof ball; };

    if (fork() == 0) {
        // Were this end left open here, read() would not report the parent's exit, and the child
        // would wait for ever.
        close(ends[0]);
        while (take(ends[1]) && give(ends[1])) {
        }
        return 0;
    }
    close(ends[1]);
    Stopwatch stopwatch;
    for (int call = -warmUpCalls; call < timedCalls; ++call) {
        if (call == 0) stopwatch.restart();
        if (!give(ends[0]) || !take(ends[0])) return 1;
    }
    stopwatch.printSecondsForEach(timedCalls);
}
