#pragma once

class Chatterhub;
class ListenerRegistry;

// What the daemon writes to the log when it is asked about itself. Addresses are private text.
void logInfo(Chatterhub& hub);  // services, accounts and chats
void logState(const ListenerRegistry& listeners);
