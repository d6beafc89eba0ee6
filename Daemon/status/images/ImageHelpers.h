#pragma once

#include "platform/media/Image.h"

// Pictures as the daemon sends and receives them. A failure is logged. For any thread.

// As JPEG 2000 of about that many bytes; with 0 nothing is lost.
std::optional<Bytes> copyImageData(const Image& image, std::size_t requestedSize = 0);
// The same after scaling to at most 540 pixels on the longer side.
std::optional<Bytes> createImageDataWithSize(const Image& image, std::size_t requestedSize);

std::optional<Image> createImageWithData(ByteView data);  // PNG, JPEG or JPEG 2000
// For a stranger's icon: only JPEG 2000, and of no more pixels than 1024 by 1024.
std::optional<Image> createImageWithJPEG2000Data(ByteView data);
