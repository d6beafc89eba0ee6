#pragma once

// The start function of the messages app.
void startTextery();
