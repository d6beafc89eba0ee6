#pragma once

// Two steps that are taken once in a device's life. Each notes in the preferences that it was.
void _setupSnapfind();  // blocks the image search
void setPreviewTranscodingDefault();
