#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "MessageComposeViewController" shows a message that is ready to be sent. Its user info holds "Recipient", names with
// ", " between them, and "ItemURLsToData": the addresses of files and web pages, a file's with its bytes or none.
ui::CardClasses messageComposeCards();
