/*
 * Gives props a body among the scene objects and keeps it in step with the prop's entity. Add
 * builds the body at the authored pose, and OnStart puts it to sleep. OnFrame watches for one that
 * leaves its place, marks the entity for damage and copies the body's pose to it, until the
 * entity's damage tags are off and StandUp returns both.
 */
#include "city/props/PropBodies.h"

#include "city/graph/Components.h"
#include "city/props/BrokenPosts.h"
#include "city/props/Components.h"
#include "city/props/PropsAuthoring.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Components.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PropBodies) {}

namespace {

// None while its section is not loaded.
Entity FindProp(EntityManager& entities, const Vec3& place) {
    // Metres. With several matches the last one visited wins.
    constexpr float Same = 0.01f;
    Entity found;
    Query<const BodyRestingPlace>(entities).Each([&](Entity prop, const BodyRestingPlace& resting) {
        if (Distance(resting.Position, place) < Same) found = prop;
    });
    return found;
}

// PlainPropDamageSystem switches the first tag on as it switches the second off, so a prop counts
// as fallen from the knock until its reset.
bool HasFallen(const EntityManager& entities, Entity prop) {
    return entities.IsOn<PropsDamagedTag>(prop) || entities.IsOn<PropsProcessDamageTag>(prop);
}

}  // namespace

// Without a PhysicsBodyAuthoring the prop gets its box colliders but no RigidBody, and OnFrame
// never looks at it.
void PropBodies::Add(const PropsAuthoring& prop) {
    const auto* weight = prop.Owner().Get<PhysicsBodyAuthoring>();
    SceneObject& standing = GetStage().Create(prop.Name(), &Owner());
    standing.SetPositionAndRotation(prop.Owner().Position(), prop.Owner().Rotation());
    for (const PhysicsShapeAuthoring* shape : prop.Owner().GetAllInChildren<PhysicsShapeAuthoring>()) {
        if (shape->type != ShapeType::Box) continue;
        const SceneObject& holder = shape->Owner();
        SceneObject& part = GetStage().Create("Shape", &standing);
        part.SetLayer(Layers::IndexOf("Post"));
        part.SetPositionAndRotation(holder.ToWorld(shape->center), holder.Rotation() * shape->rotation);
        // The new objects copy only position and rotation, so the holder's scale goes into the
        // size.
        part.Add<BoxCollider>().SetSize(shape->size * holder.Scale());
    }
    if (!weight) return;
    auto& body = standing.Add<RigidBody>();
    body.SetMass(weight->mass);
    body.SetAngularDrag(weight->angularDamping);
    if (weight->massDistribution) body.SetCenterOfMass(weight->massDistribution->Center);
    BrokenPosts::Stand(body);
    bodies_.push_back({body, {standing.Position(), standing.Rotation()}, {}});
}

void PropBodies::OnStart() {
    for (const Body& body : bodies_) body.Of->Sleep();
}

void PropBodies::OnFrame() {
    World* world = World::FindDefault();
    if (!world) return;
    EntityManager& entities = world->Entities();
    for (Body& body : bodies_) {
        // A fallen body is looked at even when it sleeps, since its entity may have been reset in
        // the meantime.
        if (!body.Prop && body.Of->IsSleeping()) continue;
        const LocalTransform at{body.Of->Position(), body.Of->Rotation()};
        if (!body.Prop) {
            const LocalTransform placed{body.Place.Position, body.Place.Rotation};
            if (!IsDisplaced({placed.Position, placed.Forward(), placed.Up()}, at)) continue;
            body.Prop = FindProp(entities, body.Place.Position);
            // With no entity there is nothing whose reset would bring the body back, so it goes
            // back at once.
            if (!body.Prop) {
                StandUp(body, entities);
                continue;
            }
            // Also keeps HasFallen true in the next frame, or the body would be stood up again at
            // once.
            entities.Switch<PropsProcessDamageTag>(body.Prop, true);
            BrokenPosts::BreakOff(*body.Of);
        } else if (!HasFallen(entities, body.Prop)) {
            StandUp(body, entities);
            continue;
        }
        auto& shown = entities.Edit<LocalTransform>(body.Prop);
        shown.Position = at.Position;
        shown.Rotation = at.Rotation;
    }
}

void PropBodies::StandUp(Body& body, EntityManager& entities) const {
    body.Of->SetPosition(body.Place.Position);
    body.Of->SetRotation(body.Place.Rotation);
    body.Of->SetVelocity(Zero);
    body.Of->SetAngularVelocity(Zero);
    BrokenPosts::Stand(*body.Of);
    body.Of->Sleep();
    // Null again means that it stands, so OnFrame skips it while it sleeps.
    const Entity prop = std::exchange(body.Prop, {});
    if (!entities.Exists(prop)) return;
    auto& shown = entities.Edit<LocalTransform>(prop);
    shown.Position = body.Place.Position;
    shown.Rotation = body.Place.Rotation;
}

}  // namespace city
