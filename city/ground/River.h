#pragma once

#include "city/ground/KeepFree.h"

namespace city {

// Its rectangle is water, with a shore that keeps everybody on the land. Streets and footpaths cross it on dry ground.
class River : public KeepFree {};

}  // namespace city
