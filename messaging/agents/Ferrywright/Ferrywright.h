#pragma once

// The transfer agent: moves attachments between the device and the neighbourhood's storage, encrypted if asked.
void startFerrywright();
