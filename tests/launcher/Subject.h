#pragma once

#include "platform/launch/ProgramEntry.h"

// The program that the launcher's scenario starts, adopts and kills. It speaks plain bytes over its connections.
//
//     serve NAME [end-when-idle]   answers a client's first bytes with "PROCESS BUNDLE ENTITLED", and hangs up
//     call NAME COUNT              makes so many connections, one after the other, and prints the answers
//     watch NAME                   prints the notify name's state at the start and at each post
//     post NAME STATE              posts it and ends at once
//     flood                        prints for ever
//     write                        counts up in a preference for ever, and prints each number once it is written
void startSubject(const Arguments& arguments);
