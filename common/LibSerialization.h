#pragma once

// The records that travel to and from the credential manager: packed, little-endian, lengths and counts in 32 bits.
//
// A size function tells how large a buffer the serialiser needs; the serialiser tells how much of it was written. A
// deserialiser stores its outputs only when all went well, and ignores what follows the record. Where a record allows
// no context its handle is all zeros.

#include "common/LibSerializationCredential.h"
#include "common/LibSerializationPolicy.h"
#include "common/LibSerializationRequirement.h"
