#pragma once

#include "platform/media/Image.h"

// Whom a monogram stands for. Left empty it is nobody in particular.
struct MonogramSubject {
    std::string givenName, familyName;
    Bytes picture;  // encoded
};

struct Monogram {
    Image image;
    bool isContactImage = false;
};

// A round picture of a person: the own picture where it decodes (never enlarged), else the initials on a grey disc,
// else, also for initials that are no Latin letters, a silhouette. For any thread.
Monogram monogramFor(const MonogramSubject& subject, int diameter);
