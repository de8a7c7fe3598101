/*
 * Turns the shapes and bodies set up on scene objects into the components that the entities'
 * physics reads. Each shape is assigned to one holder, which is the nearest object upwards with a
 * body or else the shape's own object, and the shapes of one holder become a single collider. If
 * the holder has a body, the body's baker bakes that collider and the shape's baker leaves it
 * alone, so that it is not made by both. A baking system then frees moving bodies from their
 * parents and tags those that stand still.
 */
#include "engine/physics/PhysicsAuthoring.h"

#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/shapes/Scaling.h"
#include "engine/scene/Describe.h"
#include "engine/scene/NamedNumbers.h"

#include <glm/common.hpp>

namespace engine {

COMPONENT(PhysicsShapeAuthoring) {
    using T = PhysicsShapeAuthoring;
    field("type", &T::type);
    field("center", &T::center).Unit("m");
    field("rotation", &T::rotation);
    field("size", &T::size).Range(0, 1e6).Unit("m").Help("Of a box");
    field("radius", &T::radius).Range(0, 1e6).Unit("m").Help("Of a sphere, capsule or cylinder");
    field("height", &T::height).Range(0, 1e6).Unit("m").Help("Of a capsule with its round ends, or of a cylinder");
    field("mesh", &T::mesh);
    field("solids", &T::solids);
    field("friction", &T::friction).Range(0, 10);
    field("belongsTo", Named<CollisionCategories::Names>(&T::belongsTo));
    field("collidesWith", Named<CollisionCategories::Names>(&T::collidesWith));
    field("response", &T::response);
    field("listsTriggers", &T::listsTriggers)
        .Help("Its entity is told of the triggers that it is in, as a trigger's always is");
}

COMPONENT(StandingShapeAuthoring) {}

RECORD(MassDistribution) {
    field("Center", &MassDistribution::Center).Unit("m");
    field("Orientation", &MassDistribution::Orientation);
    field("InertiaTensor", &MassDistribution::InertiaTensor).Range(0, 1e9).Help("Of a kilogram; 0 locks the axis");
}

COMPONENT(PhysicsBodyAuthoring) {
    using T = PhysicsBodyAuthoring;
    field("motion", &T::motion);
    field("mass", &T::mass).Range(0.001, 1e9).Unit("kg");
    field("linearDamping", &T::linearDamping).Range(0, 1e6).Unit("1/s");
    field("angularDamping", &T::angularDamping).Range(0, 1e6).Unit("1/s");
    field("gravityFactor", &T::gravityFactor);
    field("massDistribution", &T::massDistribution).Help("Without one, that of its shapes");
    field("smoothing", &T::smoothing).Help("Is drawn between two steps");
}

// Both the pose and the scale are relative to the holder of the shape. The center is scaled before
// it is placed: a center at x = 1 with scale 2, on an object at x = 3 without a turn, ends up at x
// = 5.
PhysicsShape PhysicsShapeAuthoring::Shape(const RigidTransform& place, const Vec3& scale) const {
    const RigidTransform own{center, rotation};
    const RigidTransform at{place.ToWorld(center * scale), place.Rotation * rotation};
    // Size, radius and height are measured along the shape's own turned axes, so this multiplies
    // them and not the object's scale itself.
    const Vec3 along = physics::ScaleAlong(rotation, scale);
    // A round cross-section stays round under an uneven scale by taking the greater side: 1 along
    // x and 3 along z make a radius of 0.5 into 1.5.
    const float across = std::max(along.x, along.z);
    switch (type) {
        case ShapeType::Box:
            return PhysicsShape::Box(size * along, at);
        case ShapeType::Sphere:
            return PhysicsShape::Sphere(radius * std::max(across, along.y), at.Position);
        case ShapeType::Capsule:
            return PhysicsShape::Capsule(radius * across, height * along.y, at);
        case ShapeType::Cylinder:
            return PhysicsShape::Cylinder(radius * across, height * along.y, at);
        case ShapeType::Plane:
            return PhysicsShape::Plane(at);
        case ShapeType::Mesh:
            // A mesh, like the list of solids below, gets its own pose, the scale and the place
            // separately, as its points have to be scaled and not just a few measures.
            return physics::ScaledMesh(mesh, own, scale, place);
        case ShapeType::Solids:
            return physics::ScaledSolids(solids, own, scale, place);
    }
    // Reached only if the type holds a value that none of the cases names.
    return {};
}

namespace {

// The object on whose entity a shape ends up.
const SceneObject& HolderOf(const PhysicsShapeAuthoring& shape) {
    for (const SceneObject* object = &shape.Owner(); object; object = object->Parent()) {
        // The nearest body wins, and it is not asked here whether it is enabled. This test comes
        // before the one for triggers, so a trigger beside a body on the same object still belongs
        // to that body.
        if (object->Get<PhysicsBodyAuthoring>()) return *object;
        // A trigger looks no further than its own object. Further up it would be merged into a
        // parent's collider, which has only one response.
        if (shape.response == CollisionResponse::Trigger) break;
    }
    return shape.Owner();
}

// Empty when the object holds no shapes.
std::optional<BodyCollider> ColliderOf(const SceneObject& holder, float entityScale) {
    const bool isBody = holder.Get<PhysicsBodyAuthoring>() != nullptr;
    // A body also collects from the objects below it, while an object without one holds only its
    // own shapes.
    auto parts = isBody ? holder.GetAllInChildren<PhysicsShapeAuthoring>() : holder.GetAll<PhysicsShapeAuthoring>();
    // The search below a body also finds shapes that belong to a nested body and triggers that
    // stay on their own objects. Comparing holders drops them, so that no shape is counted twice.
    std::erase_if(parts, [&](const auto* part) { return !part->Enabled() || &HolderOf(*part) != &holder; });
    if (parts.empty()) return std::nullopt;

    const auto shapeOf = [&](const PhysicsShapeAuthoring& part) {
        const SceneObject& object = part.Owner();
        const Quat inverse = Conjugate(holder.Rotation());
        // Positions and scales are divided by the entity's scale, as the collider is kept in the
        // entity's own units. With an entity scale of 2, a child 4 m away is placed at 2, and its
        // object scale of 2 becomes 1.
        const RigidTransform place{inverse * (object.Position() - holder.Position()) / entityScale,
                                   inverse * object.Rotation()};
        return part.Shape(&object == &holder ? RigidTransform{} : place, object.Scale() / entityScale);
    };
    const PhysicsShapeAuthoring& first = *parts[0];
    // A collider has one filter, one friction and one response, so those of the first remaining
    // shape hold for all the shapes joined with it.
    BodyCollider collider{{}, {first.belongsTo, first.collidesWith}, first.friction, first.response};
    // A lone shape is kept as its own kind. This is how planes, meshes and cylinders can be used,
    // which cannot be joined with others.
    if (parts.size() == 1) {
        collider.Shape = shapeOf(first);
        return collider;
    }
    std::vector<Solid> solids;
    for (const PhysicsShapeAuthoring* part : parts) {
        const PhysicsShape shape = shapeOf(*part);
        // A shape without solids adds nothing to the list below. It is reported, and the others
        // are still joined.
        if (shape.Solids().empty()) {
            Log::Error(
                "{}: only boxes, spheres, capsules and solids can share the body of {}. Give this shape a body of its own.",
                part->Name(), holder.Name());
        }
        solids.insert(solids.end(), shape.Solids().begin(), shape.Solids().end());
    }
    collider.Shape = PhysicsShape::Solids(std::move(solids));
    return collider;
}

// Gives the entity of the baker's object what every body has.
Entity BakeStanding(Baker& baker, Place place) {
    const Entity self = baker.Self(place);
    const auto collider = ColliderOf(baker.Object(), baker.Entities().Get<LocalToWorld>(self).Scale);
    // The world index is added even without a collider, because the physics systems only see
    // entities that have one, and a body without shapes must move too.
    if (collider) baker.Add(self, PhysicsWorldIndex{}, *collider);
    else baker.Add(self, PhysicsWorldIndex{});
    return self;
}

BodyMass MassOf(const PhysicsBodyAuthoring& body, const PhysicsShape& shape, float scale) {
    if (const auto& own = body.massDistribution) {
        Vec3 inverse;
        // The tensor is that of one kilogram, so it is multiplied by the mass before it is
        // inverted: 0.4 at 10 kg gives 1 / 4 = 0.25. An entry of 0 gives an inverse of 0, which no
        // torque can turn.
        for (int axis = 0; axis < 3; ++axis)
            inverse[axis] = own->InertiaTensor[axis] > 0 ? 1 / (own->InertiaTensor[axis] * body.mass) : 0;
        return {{own->Center, own->Orientation}, 1 / body.mass, inverse};
    }
    BodyMass mass = MassOf(shape, body.mass);
    // The shape is in the entity's units, so its mass frame must be brought to the real size. At
    // scale 2 and the same mass the center is twice as far out and the inertia four times as
    // great, so its inverse is a quarter.
    mass.Frame.Position *= scale;
    mass.InverseInertia /= scale * scale;
    return mass;
}

}  // namespace

BAKER(PhysicsShapeAuthoring) {
    const SceneObject& holder = HolderOf(authoring);
    const bool isTrigger = authoring.response == CollisionResponse::Trigger;
    // The list of events goes to the holder's entity, so a shape that asks for it on a child of a
    // body gives it to the body.
    if (isTrigger || authoring.listsTriggers) baker.Add<StatefulTriggerEvent>(baker.Of(&holder, Place::None));
    if (holder.Get<PhysicsBodyAuthoring>()) return;
    // From here on the holder is the shape's own object. A body above it is possible only for a
    // trigger, which has to follow that body and so may not be baked as fixed.
    const bool movesAlong = holder.IsTemplate() || holder.GetInParents<PhysicsBodyAuthoring>();
    BakeStanding(baker, movesAlong ? Place::Moving : Place::Fixed);
}

// Takes a finished shape as it is, without the scaling and joining that the other shapes go
// through.
BAKER(StandingShapeAuthoring) {
    const Entity self = baker.Self(Place::Fixed);
    baker.Add(self, PhysicsWorldIndex{});
    baker.Add(self, BodyCollider{.Shape = authoring.Shape, .Filter = {.BelongsTo = authoring.BelongsTo}});
}

BAKER(PhysicsBodyAuthoring) {
    const bool stands = authoring.motion == BodyMotion::Static;
    const Entity self = BakeStanding(baker, stands && !baker.Object().IsTemplate() ? Place::Fixed : Place::Moving);
    // A static body gets no velocity, and it is by this lack that BodyBakingSystem knows what to
    // tag as static.
    if (stands) return;
    const LocalToWorld place = baker.Entities().Get<LocalToWorld>(self);
    if (authoring.smoothing) {
        baker.Add<BodySmoothingTag>(self);
        // The buffer starts at the baked pose, so that there is a pose to draw from before the
        // first step has filled it.
        baker.Add(self, BodyInterpolationBuffer{{place.Position, place.Rotation}});
    }

    // BakeStanding has just added the collider if there are shapes. Without them the mass is
    // worked out from an empty shape.
    const BodyCollider* collider = baker.Entities().TryGet<BodyCollider>(self);
    const BodyMass mass = MassOf(authoring, collider ? collider->Shape : PhysicsShape(), place.Scale);
    // An inverse mass and inertia of zero mean that no push changes its motion. Damping and
    // gravity are left out, as it moves only by the velocity it is given.
    if (authoring.motion == BodyMotion::Kinematic) return baker.Add(self, BodyVelocity{}, BodyMass{mass.Frame, 0, Zero});
    baker.Add(self, BodyVelocity{}, mass, BodyDamping{authoring.linearDamping, authoring.angularDamping},
              BodyGravityFactor{authoring.gravityFactor});
}

// Frees moving bodies from their parents, and marks those that never move.
struct BodyBakingSystem : System {
    Query<Present<BodyVelocity>, Present<Parent>, IncludeTemplates> carried_;
    Query<Present<BodyCollider>, Absent<BodyVelocity>, Absent<Parent>, IncludeTemplates> standing_;

    void OnUpdate() override {
        // A snapshot is walked because removing the parent takes the entity out of the very query
        // that found it.
        for (const Entity body : carried_.Snapshot()) {
            const LocalToWorld place = Entities().Get<LocalToWorld>(body);
            // Without a parent the local transform is the one in the world, so the world's is
            // written there first. Otherwise the body would jump by its parent's pose.
            Entities().Set(body, LocalTransform{place.Position, place.Rotation, place.Scale});
            Entities().Remove<Parent>(body);
        }
        // Bodies that still have a parent are not tagged, since the parent may carry them along.
        for (const Entity body : standing_.Snapshot()) Entities().Add<StaticBodyTag>(body);
    }
};
SYSTEM(BodyBakingSystem).In<BakingGroup>().First().WithWorld();

}  // namespace engine
