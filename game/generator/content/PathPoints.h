#pragma once

#include "game/generator/Side.h"
#include "game/generator/content/TemplateWriter.h"

#include <functional>

namespace game {

class WaypointLogger;

// The footpaths of a block, while it is written.
class PathPoints {
public:
    PathPoints(TemplateWriter& writer, SceneObject& block) : writer_(writer), holder_(writer.Child(block, "PathPoints")) {}

    // Around the block and along the streets in it. Kerb points lie where streets have a crossing, in the middle between two
    // junctions, and so they meet those of any other block beside it.
    void AddAroundBlock(const std::function<bool(Side)>& hasStreet);

    void AddKerb(Vec2 place) { kerbs_.push_back(place); }  // before it is joined
    // Makes the points that are not there yet. From kerb to kerb leads over a street, so another one lies between two of the
    // same pavement.
    void Join(std::initializer_list<Vec2> line);

    static constexpr float Pavement = 34.5f;  // its middle, from that of the block
    static constexpr float Crossing = 20;     // along a side, from its middle

private:
    WaypointLogger& At(Vec2 place);

    TemplateWriter& writer_;
    SceneObject& holder_;
    std::vector<Vec2> kerbs_;
};

}  // namespace game
