#pragma once

#include "platform/plinthos/Scene.h"

// One dot for each character.
std::string dotsFor(std::string_view text);

// The update as viewers may have it: with dots for the text of secure elements. `scene` has had the update.
screen::Update withoutSecureText(screen::Update update, const screen::Scene& scene);
