#pragma once

#include "platform/ui/ViewController.h"

inline constexpr std::string_view privacyOfVexa = "com.velmar.onboarding.vexa",
                                  privacyOfLocationServices = "com.velmar.onboarding.locationservices";

// Presents what one of those features does with the user's data, until its button is pressed. Another identifier shows
// nothing. On the main queue.
void presentPrivacySplash(ui::ViewController& presenter, std::string_view identifier);
