#pragma once

#include "platform/settings/Facts.h"

std::span<const FactTopic> allFactTopics();
Result<const FactInfo*> factNamed(const std::string& name);
