#include "facelith/Canvas.h"
#include "facelith/ContactSheet.h"
#include "facelith/Facelith.h"
#include "platform/launch/ProgramEntry.h"

#if defined(__has_feature)
#if __has_feature(thread_sanitizer)
// Qt is built without the sanitizer, which sees its memory but not the atomics that order its threads. Only our own
// code is checked.
extern "C" const char* __tsan_default_options() { return "ignore_noninstrumented_modules=1"; }
#endif
#endif

int main(int argc, char** argv) {
    if (argc > 1) return drawContactSheet({argv + 1, argv + argc});
    runHostedProgram(argc, argv, startFacelith, runQtLoop);
}
