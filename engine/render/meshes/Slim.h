#pragma once

#include "engine/render/Mesh.h"

// What is slim would blink where it is thinner than a pixel that is seen once. Each corner of a post or a line knows how far it
// lies off the middle, so that the shaders can widen it to a pixel and fade it by as much.
namespace engine {

// A post is no thicker than this share of its length.
inline constexpr float SlimShare = 0.2f;

// The Detail of these surfaces is free for it.
constexpr bool CanBeSlim(Surface surface) {
    return surface != Surface::Wheel && surface != Surface::SteeredWheel && surface != Surface::Wall;
}

// Of the painted lines of a decal.
void MeasureLines(Mesh& decal);

// Whether much of a mesh is slim.
bool IsSlim(const Mesh& mesh);

}  // namespace engine
