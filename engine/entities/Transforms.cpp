/*
 * Computes world transforms from local ones: entities without a parent copy theirs when it
 * changes, while attached ones climb their chain of parents, as a change anywhere above moves them
 * too.
 */
#include "engine/entities/Transforms.h"

#include "engine/entities/System.h"

#include <glm/gtc/quaternion.hpp>

namespace engine {

// Without rotation, an outer position of 10 and scale 2 with an inner position of 1 and scale 3
// give 12 and 6.
LocalToWorld Combine(const LocalToWorld& outer, const LocalTransform& inner) {
    return {outer.ToWorld(inner.Position), outer.Rotation * inner.Rotation, outer.Scale * inner.Scale};
}

Mat4 LocalToWorld::Matrix() const {
    Mat4 matrix = glm::mat4_cast(Rotation);
    for (int axis = 0; axis < 3; ++axis) matrix[axis] *= Scale;
    matrix[3] = Vec4(Position, 1);
    return matrix;
}

struct LocalToWorldSystem : System {
    Query<const LocalTransform, LocalToWorld, Absent<Parent>, Changed<LocalTransform>> free_;
    Query<const LocalTransform, const Parent, Touch<LocalToWorld>> attached_;

    void OnUpdate() override {
        free_.Parallel([](const LocalTransform& local, LocalToWorld& world) {
            world = {local.Position, local.Rotation, local.Scale};
        });

        // Each asks its parents itself: families are small, and so nobody waits for anybody.
        attached_.Parallel([&](const LocalTransform& local, const Parent& parent, Touch<LocalToWorld> world) {
            const LocalToWorld place = Combine(PlaceOf(parent.Value, 0), local);
            // An unchanged place is not set.
            if (place != *world) world.Set(place);
        });
    }

    LocalToWorld PlaceOf(Entity entity, int depth) const {
        constexpr int Deepest = 64;  // or the parents go in a circle
        const LocalTransform* local = Entities().TryGet<LocalTransform>(entity);
        // A missing transform counts as the identity, so children of a parent that is gone stand
        // relative to the world.
        if (!local || depth == Deepest) return {};
        const Parent* parent = Entities().TryGet<Parent>(entity);
        return Combine(parent ? PlaceOf(parent->Value, depth + 1) : LocalToWorld{}, *local);
    }
};
SYSTEM(LocalToWorldSystem).In<TransformPhase>().WithWorld();

}  // namespace engine
