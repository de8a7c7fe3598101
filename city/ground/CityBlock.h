#pragma once

#include "city/ground/CityLayout.h"
#include "engine/entities/RecordRef.h"
#include "engine/scene/Component.h"

namespace city {

// A share of the layout as a scene object with the tag "Block". It bakes into one entity with a CityBlockComponent. Only
// PlaceLayout makes these.
class CityBlock : public Component {
public:
    RecordRef<CityLayout> Layout;  // empty in one that was placed by hand
    int Index = 0;

    const BlockLayout& Share() const { return Layout->Blocks[static_cast<size_t>(Index)]; }
};

// Makes an object below `parent` that bakes into the world's CityLayoutReference, and below that one for each block.
SceneObject& PlaceLayout(const RecordRef<CityLayout>& layout, SceneObject& parent);

}  // namespace city
