#pragma once

#include "city/core/RagdollBase.h"

#include <string_view>

namespace city {

// The body of a pedestrian. A template may serve several skins, and then has a model for each.
class PedestrianRagdoll final : public RagdollBase {
public:
    std::vector<Ref<SceneObject>> modelLst;  // named like the skins; none: it has one look

    // Shows that model and no other. False when there is none of that name.
    bool ActiveModel(std::string_view name);
};

}  // namespace city
