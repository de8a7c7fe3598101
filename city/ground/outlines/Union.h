#pragma once

#include <polyclipping/clipper.hpp>

namespace city {

// What lies in any of the shapes, which turn left.
ClipperLib::Paths UnionOf(ClipperLib::Paths shapes);

}  // namespace city
