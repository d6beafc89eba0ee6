#pragma once

struct CoreRegistry;

// Lets the status monitor find the contact hash manager, which it makes after the first unlock.
void addContactHashRows(CoreRegistry& registry);
