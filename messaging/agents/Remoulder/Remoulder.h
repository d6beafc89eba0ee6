#pragma once

// The transcoder agent: does the media work of attachments, so that no other program of messaging decodes one.
void startRemoulder();
