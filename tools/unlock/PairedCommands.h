#pragma once

// A phone unlocks its watch.
void enableCommand();
void disableCommand();
void stateCommand();
void stashCommand();
