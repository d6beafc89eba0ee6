#pragma once

#include "platform/values/Value.h"

class Chatterhub;
struct Listener;

// What a listener needs to start with: services, properties, counts, chats and transfers, as far as his capabilities
// ask for them and the stamps of the context do not say that he has them. It fits into a frame.
Dictionary _setupInfoForListener(Chatterhub& hub, const Listener& listener, const Dictionary& context);
