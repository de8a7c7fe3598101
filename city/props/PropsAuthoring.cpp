/*
 * Turns authored objects into prop entities. The two MakeProp functions give light posts and
 * benches the authoring components they lack. The bakers then record the pose, the seats and the
 * ground boxes, and PropsBakingData carries to PropsBakingSystem what depends on the settings.
 * That system adds the damage tags to each prop, and then either takes its body away or attaches
 * its parts and notes its resting place.
 */
#include "city/props/PropsAuthoring.h"

#include "city/core/CullPhysics.h"
#include "city/core/GeneralSettings.h"
#include "city/core/SwitchedOff.h"
#include "city/graph/Components.h"
#include "city/graph/SectionObjectAuthoring.h"
#include "city/props/Components.h"
#include "city/road/PedestrianNodeSettings.h"
#include "city/road/SnapUtils.h"
#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficLightObject.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Layers.h"

namespace city {

COMPONENT(PropsAuthoring) {
    field("hasCustomPropReset", &PropsAuthoring::hasCustomPropReset)
        .Help("For hydrants and light posts: the water stops and the lamps shine when it is put back");
    field("kerbSpacing", &PropsAuthoring::kerbSpacing)
        .Range(0, 10000)
        .Unit("m")
        .Help("Of a template in Props: one stands at so many metres of each kerb; 0: none");
    field("kerbStart", &PropsAuthoring::kerbStart).Range(0, 10000).Unit("m").Help("From where a kerb begins to the first one");
}
EDIT_ACTION(PropsAuthoring, "Snap to surface", &PropsAuthoring::SnapToSurface);
COMPONENT(HydrantAuthoring) { field("vfxType", &HydrantAuthoring::vfxType).Help("What it plays while it is damaged"); }
COMPONENT(MirrorPhysicsObject) { field("sourceNodeHash", &MirrorPhysicsObject::sourceNodeHash); }

void PropsAuthoring::SnapToSurface() {
    constexpr float Above = 3, Length = 5;
    const QueryFilter surfaces{.Layers = SnapUtils::OnlySurfaces(Layers::All), .Triggers = false};
    // The object itself and what lies below it are passed over, or the prop would land on its own
    // shape. Without another hit it stays where it is.
    for (const Hit& hit : CastRayAll(Owner().Position() + Up * Above, -Up, Length, surfaces))
        if (hit.Object != &Owner() && !hit.Object->IsBelow(Owner())) return Owner().SetPosition(hit.Point);
}

// A post that has a body already is left before the shape is made, so it gets no default box
// either. A shape anywhere below it also prevents the box, but not the body.
void MakeProp(TrafficLightObject& post) {
    constexpr float Width = 0.3f, FrameHeight = 0.8f, Mass = 120;
    SceneObject& object = post.Owner();
    if (!object.Get<PropsAuthoring>()) object.Add<PropsAuthoring>().hasCustomPropReset = true;
    if (object.Get<PhysicsBodyAuthoring>()) return;

    // The highest frame decides: one 3 m above the foot gives 3.8 m. Without frames it stays 0.8
    // m.
    float height = FrameHeight;
    for (const TrafficLightFrameBase* frame : object.GetAllInChildren<TrafficLightFrameBase>())
        height = std::max(height, object.ToLocal(frame->Owner().Position()).y + FrameHeight);
    if (!object.GetInChildren<PhysicsShapeAuthoring>()) {
        auto& shape = object.Add<PhysicsShapeAuthoring>();
        shape.size = {Width, height, Width};
        shape.center = Up * (height / 2);
        shape.friction = 1;
        shape.belongsTo = CollisionCategories::Props;
        shape.collidesWith = ~CollisionCategories::People;
    }
    auto& body = object.Add<PhysicsBodyAuthoring>();
    body.mass = Mass;
    body.angularDamping = 0.3f;
    body.smoothing = false;
    // A heavy foot: it rights itself from a lean of some degrees.
    const float tipping = height * height / 12;
    // For a height of 3.8 m the centre of mass lies at about 1.27 m, where the middle of the box
    // is at 1.9 m, and tipping is about 1.2.
    body.massDistribution = MassDistribution{.Center = Up * (height / 3), .InertiaTensor = {tipping, 0.05f, tipping}};
}

// The shape is sought from the seats upwards, in inactive objects too. An object that is a prop
// already is left as it is, even without a body, so a second group of seats on one bench changes
// nothing.
void MakeProp(const PedestrianNodeSeatSettings& seats) {
    constexpr float Mass = 60;
    auto* shape = seats.Owner().GetInParents<PhysicsShapeAuthoring>(/*includeInactive=*/true);
    if (!shape || shape->Owner().Get<PropsAuthoring>()) return;
    shape->Owner().Add<PropsAuthoring>();
    if (shape->Owner().Get<PhysicsBodyAuthoring>()) return;
    auto& body = shape->Owner().Add<PhysicsBodyAuthoring>();
    body.mass = Mass;
    body.angularDamping = 0.5f;
    body.smoothing = false;
}

namespace {

struct PropsBakingData : BuildTime {
    PropsComponent Placed;
    bool HasCustomPropReset = false;
    std::vector<Entity> Parts;  // of the objects below it
};

// Those parts that have a place, and that nothing else moves.
void AttachParts(EntityManager& entities, Entity prop, const std::vector<Entity>& parts) {
    // Places are kept relative to the prop, so that PropPartsSystem can combine them with its new
    // transform. A part of scale 2 on a prop of scale 2 is stored with scale 1.
    const LocalToWorld whole = entities.Get<LocalToWorld>(prop);
    std::vector<PropPartElement> attached;
    for (const Entity part : parts) {
        const auto* at = entities.TryGet<LocalToWorld>(part);
        if (!at || entities.Has<LocalTransform>(part)) continue;
        attached.push_back(
            {.Part = part,
             .Place = {whole.ToLocal(at->Position), Conjugate(whole.Rotation) * at->Rotation, at->Scale / whole.Scale}});
    }
    // Without parts there is no buffer, and PropPartsSystem does not visit the prop.
    if (!attached.empty()) entities.AddBuffer<PropPartElement>(prop).Assign(attached);
}

// Gives one element for each box, in the prop's axes. Only its rotation and position are taken
// out, not its scale, so sizes stay in metres: a 2 m box on a part of scale 1.5 gives 3 m.
std::vector<PropGroundElement> GroundOf(const SceneObject& prop) {
    std::vector<PropGroundElement> ground;
    for (const PhysicsShapeAuthoring* shape : prop.GetAllInChildren<PhysicsShapeAuthoring>()) {
        if (shape->type != ShapeType::Box) continue;
        const SceneObject& part = shape->Owner();
        const Quat toProp = Conjugate(prop.Rotation());
        ground.push_back({.Middle = Flat(toProp * (part.ToWorld(shape->center) - prop.Position())),
                          .Rotation = toProp * part.Rotation() * shape->rotation,
                          .Size = shape->size * part.Scale()});
    }
    return ground;
}

}  // namespace

BAKER(PropsAuthoring) {
    const SceneObject& object = authoring.Owner();
    const Entity self = baker.Self(Place::Moving);
    baker.Add(self, CullComponentsExtension::GetComponentSet());
    baker.Add(self, PropsBakingData{.Placed = {object.Position(), object.Forward(), object.Up()},
                                    .HasCustomPropReset = authoring.hasCustomPropReset,
                                    .Parts = EntitiesOfTree(baker, object)});
    // OfferSeats finds the bench again by this position, to within 1 cm.
    if (const auto* seats = object.GetInChildren<PedestrianNodeSeatSettings>(/*includeInactive=*/true))
        baker.Add(self, PropSeatsComponent{.Node = seats->Owner().Position()});
    if (const std::vector<PropGroundElement> ground = GroundOf(object); !ground.empty())
        baker.Entities().AddBuffer<PropGroundElement>(self).Assign(ground);
}

// The tag is also what lets MakeDamageable give a hydrant its custom reset.
BAKER(HydrantAuthoring) {
    baker.Add<HydrantTag>(baker.Self());
    baker.Add(baker.Self(), PropsVFXData{.VFXType = authoring.vfxType});
}

// Gives props what the settings let them do.
struct PropsBakingSystem : System {
    Query<const PropsBakingData, IncludeTemplates> props_{Required};
    Setting<GeneralCoreSettingsDataReference> core_;
    Setting<CommonGeneralSettingsReference> common_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        // Goes through a snapshot, because the loop adds and removes components.
        for (const Entity prop : props_.Snapshot()) {
            const PropsBakingData data = entities.Get<PropsBakingData>(prop);
            MakeDamageable(prop, data);
            // Such a prop still has its damage tags, but gets no BodyRestingPlace here, which is
            // what PropBodies finds an entity by.
            if (!common_->PropsPhysics) {
                RemoveBody(entities, prop);
                continue;
            }
            AttachParts(entities, prop, data.Parts);
            const BodyRestingPlace resting{data.Placed.InitialPosition};
            // RevertCulledPropsPhysicsSystem picks props by CustomCullPhysicsTag.
            if (core_->CullPhysics) entities.Add(prop, resting, CullPhysicsTag(), CustomCullPhysicsTag());
            else entities.Add(prop, resting);
        }
    }

    // PropsResetSystem leaves PropsDamagedTag on where there is a PropsCustomResetTag, and
    // PropsCullSystem passes over props whose custom reset is on. So that tag needs the setting,
    // the authored flag and a fitting kind together: a bench with the flag set gets none.
    void MakeDamageable(Entity prop, const PropsBakingData& data) {
        EntityManager& entities = Entities();
        PropsComponent placed = data.Placed;
        // PropsResetSystem writes this filter back to the collider at each reset, so it is taken
        // while it is still the baked one.
        if (const auto* collider = entities.TryGet<BodyCollider>(prop)) placed.CollidesWith = collider->Filter.CollidesWith;
        entities.Add(prop, placed);
        AddSwitchedOff<PropsDamagedTag, PropsProcessDamageTag, PropsResetTag>(entities, prop);
        // A plain prop would wait for its custom reset for ever.
        if (common_->PropsDamageSupport && data.HasCustomPropReset &&
            (entities.Has<HydrantTag>(prop) || entities.Has<LightPropTag>(prop)))
            AddSwitchedOff<PropsCustomResetTag>(entities, prop);
    }
};
SYSTEM(PropsBakingSystem).In<BakingGroup>().WithWorld();

}  // namespace city
