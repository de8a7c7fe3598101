#pragma once

#include "city/pedestrians/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <span>
#include <vector>

namespace city {

// A player, one of the band or an officer, who looks after nobody.
struct PassingCharacter {
    Vec3 Position, Velocity;
    float Radius;
};

// A member of a system, which finds them anew in each frame.
class Passers {
public:
    void Find() {
        found_.clear();
        characters_.Each(
            [&](const LocalTransform& at, const CircleColliderComponent* collider, const VelocityComponent* velocity) {
                found_.push_back({at.Position, velocity ? Flat(velocity->Value) : Zero, collider ? collider->Radius : 0});
            });
    }
    std::span<const PassingCharacter> Found() const { return found_; }

private:
    Query<const LocalTransform, Maybe<const CircleColliderComponent>, Maybe<const VelocityComponent>, On<NpcTypeComponent>,
          Absent<StateComponent>>
        characters_;
    std::vector<PassingCharacter> found_;
};

}  // namespace city
