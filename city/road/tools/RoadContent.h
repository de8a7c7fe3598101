#pragma once

#include "city/City.h"

namespace engine {
class Stage;
}

namespace city {

// Writes the building material of roads into the content folder: templates of paths, nodes, lights and whole segments
// with one to three lanes, and the settings they share. Run it after changing what the generator makes.
bool CreateRoadContent(Stage& stage);

}  // namespace city
