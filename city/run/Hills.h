#pragma once

#include "city/ground/CityLayout.h"
#include "engine/physics/PhysicsShape.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Component.h"

namespace city {

// A house on sloping ground. Its floor lies at the height of its door, and a base of stone fills the gap below it.
struct HillHouse {
    House Level;       // as if it stood at height 0
    float Height = 0;  // metres, of its floor
    float Base = 0;    // metres below that
};

struct HillBlock {
    std::vector<HillHouse> Houses;
    std::vector<Thing> Things;
    std::vector<Solid> Solids;
};

// The ground of a city whose roads have slopes, and what stands on it.
struct Hills {
    Mesh Ground, Pavements, Asphalt;
    CollisionMesh Firm;
    std::vector<HillBlock> Blocks;  // the last one holds the lamps

    static std::optional<Hills> Of(std::span<SceneObject* const> roots);  // none where the scene has ground of its own
};

class HillBuildings : public Component {
public:
    HillBlock Block;
};

}  // namespace city
