#pragma once

namespace city::EngineSounds {

// Lets engines be heard, where the level has such sounds. The player's car also needs them in a city without traffic.
void CreateSystems();

}  // namespace city::EngineSounds
