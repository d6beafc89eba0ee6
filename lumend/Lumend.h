#pragma once

// The photo daemon: comes when there is work for the stream or the shared albums, and goes when there is none.
void lumendMain();
