#pragma once

// The start function of the extension that fills the notifications of a TV box that wants text or a password.
void startKeyrelay();
