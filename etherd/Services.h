/*
 * Declares the table row that tells how a service is made and whom it serves.
 */
#pragma once

#include "etherd/Service.h"

namespace etherd {

class Neighbourhood;

struct ServiceRow {
    enum class Serves { devices, onlookersToo };

    ServiceID id;
    Result<std::unique_ptr<Service>> (*make)(Neighbourhood&);
    Serves serves = Serves::devices;
};

std::span<const ServiceRow> allServices();

}  // namespace etherd
