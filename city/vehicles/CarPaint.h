#pragma once

#include "city/City.h"
#include "engine/entities/EntityManager.h"
#include "engine/render/Values.h"
#include "engine/things/CarPaint.h"

namespace city {

// The colour in which a car is shown, with or without a hull.
Color PaintOf(const EntityManager& entities, Entity car);

// Of a wreck: a touch of glow, and soot covers glass and trim as well.
inline const std::pair<ValueId, NamedValue> CharredLook[] = {{StandardValue::BaseColor, Rgb(0x40342C)},
                                                             {StandardValue::Glow, 0.01f}};

}  // namespace city
