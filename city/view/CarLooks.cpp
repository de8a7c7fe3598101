/*
 * Gives cars their paint, wheel angles, brake lights and train number, on two paths. CarLooks
 * dresses cars that are drawn as instances, while CarHullLooksSystem writes the same values into
 * the renderer of a car that has a scene object. Both use IsBraking, TrainOf and UsualPaint, so a
 * car looks alike on either path; a change to one path usually belongs in the other too.
 */
#include "city/core/EntityPools.h"
#include "city/traffic/Components.h"
#include "city/traffic/TrafficCarPool.h"
#include "city/vehicles/CarPaint.h"
#include "city/vehicles/HullAdapters.h"
#include "city/vehicles/VehiclePhysics.h"
#include "city/view/SmoothMotion.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

bool IsBraking(const EntityManager& entities, Entity car) {
    constexpr float TooFast = 0.4f, Standing = 0.1f;  // metres a second
    const auto* speed = entities.TryGet<SpeedComponent>(car);
    const auto* movement = entities.TryGet<TrafficMovementComponent>(car);
    if (!movement) {  // a player's
        const auto* pedals = entities.TryGet<VehicleInput>(car);
        return pedals && entities.Has<HasDriverTag>(car) && pedals->Brake + pedals->Handbrake > 0;
    }
    // Traffic has no pedals to read, so its speed tells. At 10 m/s with a target of 9.5 the lights
    // are on, with 9.7 they are off, and a standing car keeps them on.
    return speed && (speed->Value > movement->TargetSpeed + TooFast || std::abs(speed->Value) < Standing);
}

// A train thins out as one. 0: the car is of none.
uint32_t TrainOf(const EntityManager& entities, Entity car) {
    if (!entities.Has<TrainTag>(car)) return 0;
    const auto* wagon = entities.TryGet<TrafficWagonComponent>(car);
    // Wagons take the index of their owner and the owner takes its own, so they share one number.
    // The 1 keeps index 0 apart from the 0 for no train.
    return static_cast<uint32_t>((wagon ? wagon->OwnerEntity : car).Index) + 1;
}

// Cars have paint, wheels that turn and tail lights, and move smoothly.
class CarLooks : public SceneDrawer {
    void AddTo(MeshList&, const DrawnScene& scene) override {
        // Adds no mesh; it only begins the frame for the smoothing that Dress does car by car.
        motion_.BeginFrame(scene.WorldTime, scene.Objects.Time.FixedStep);
    }
    const ComponentType* DressesEntitiesWith() const override { return &TypeOf<CarTag>(); }

    void Dress(const EntityManager& entities, Entity car, LocalToWorld& at, InstanceDraft& draft) override {
        motion_.Smooth(car, at);
        draft.SetWhole(TrainOf(entities, car));
        // A paint or tint that is already there wins. The entity's index picks the usual one, so
        // it stays the same from frame to frame.
        if (!draft.IsPainted() && !entities.Has<MeshTint>(car))
            draft.Paint(UsualPaint(draft.Mesh(), static_cast<uint32_t>(car.Index)));
        if (entities.Has<CarExplodeVfxProcessedTag>(car)) {
            for (const auto& [name, value] : CharredLook) draft.Set(name, value);
            // A burnt car shows neither turning wheels nor brake lights.
            return;
        }
        if (const auto* wheels = entities.TryGet<CarWheelsComponent>(car)) {
            draft.Set(StandardValue::WheelTurn, wheels->Spin);
            draft.Set(StandardValue::Steering, wheels->Steering);
        }
        if (IsBraking(entities, car)) draft.Set(StandardValue::Braking, 1);
    }

    SmoothMotion motion_;
};
SCENE_DRAWER(CarLooks);

}  // namespace

// The hull of a hybrid car gets the looks that its entity would have had. A car that drives turns its wheels itself.
struct CarHullLooksSystem : System {
    Query<const SceneObjectLink, Maybe<const MeshTint>, Maybe<const CarWheelsComponent>, On<TrafficTag>, Absent<MeshReference>,
          Present<CarLoadHullTag>>
        cars_{Required};

    void OnUpdate() override {
        cars_.Each([&](Entity car, const SceneObjectLink& hull, const MeshTint* tint, const CarWheelsComponent* wheels) {
            // The object may be gone or have no renderer; such a car is passed over.
            auto* renderer = hull.Object ? hull.Object->GetInChildren<MeshRenderer>() : nullptr;
            if (!renderer) return;
            renderer->tint = tint ? tint->Value : UsualPaint(renderer->SharedMesh(), static_cast<uint32_t>(car.Index));
            // Written in every update, also as 0, or the lights would stay on after braking.
            renderer->values[StandardValue::Braking] = IsBraking(Entities(), car);
            renderer->whole = TrainOf(Entities(), car);
            if (!wheels || Entities().Has<CarEntityAdapterLink>(car)) return;
            renderer->values[StandardValue::WheelTurn] = wheels->Spin;
            renderer->values[StandardValue::Steering] = wheels->Steering;
            if (const auto* lift = Entities().TryGet<WheelLiftComponent>(car)) ShowSprings(*renderer, car, *lift);
        });
    }

    void ShowSprings(MeshRenderer& renderer, Entity car, const WheelLiftComponent& lift) const {
        static const ValueId WheelLift("_WheelLift"), OuterAxles("_OuterAxles");
        // Only fills an empty material, so one that was set before is kept.
        if (renderer.material.empty()) renderer.material = SprungCarMaterial;
        renderer.values[WheelLift] = lift.Value;
        // A car with a WheelLiftComponent must have an OuterAxlesComponent as well, since this is
        // read without a check.
        renderer.values[OuterAxles] = Entities().Get<OuterAxlesComponent>(car).Value;
    }
};
SYSTEM(CarHullLooksSystem).In<PresentationPhase>().WithWorld();

}  // namespace city
