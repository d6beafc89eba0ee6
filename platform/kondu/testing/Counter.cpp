/*
 * Describes Counter to kondu: its name and its four methods.
 */
#include "platform/kondu/testing/Counter.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(Counter, "com.velmar.test.counter", (add, .named("add:")), (total),
                (note, .allow(0, {Peer::className})), (swap))
