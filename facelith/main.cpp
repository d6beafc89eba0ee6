#include "facelith/Canvas.h"
#include "facelith/ContactSheet.h"
#include "facelith/Facelith.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) {
    if (argc > 1) return drawContactSheet({argv + 1, argv + argc});
    runHostedProgram(argc, argv, startFacelith, runQtLoop);
}
