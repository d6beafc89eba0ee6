/*
 * Lists for kondu the methods that the sheet and its client may call on each other.
 */
#include "platform/nfc/TagReaderProtocols.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFNFCTagReaderUIInterface, "SFNFCTagReaderUIInterface", (nfcTagScannedCount), (setPurpose))

KONDU_INTERFACE(SFNFCTagReaderControllerInterface, "SFNFCTagReaderControllerInterface", (uiActivatedWithCompletion),
                (uiInvalidatedWithCompletion))
