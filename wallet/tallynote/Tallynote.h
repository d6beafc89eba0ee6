#pragma once

// The start function of the extension that fills a transaction's notification.
void startTallynote();
