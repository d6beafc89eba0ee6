#pragma once

// The start of the helper that deletes old messages: one pass in each life.
void scythewellMain();
