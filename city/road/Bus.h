#pragma once

namespace city {

// Metres, without mirrors: the largest vehicle that turns in streets. Lanes, bends and junctions have room for it.
inline constexpr float BusLength = 11.5f, BusWidth = 2.5f;

}  // namespace city
