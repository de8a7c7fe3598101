#include "city/traffic/Components.h"
#include "city/view/CarPaint.h"
#include "city/view/SmoothMotion.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

bool IsBraking(float speed, float targetSpeed) {
    constexpr float TooFast = 0.4f, Standing = 0.1f;  // metres a second
    return speed > targetSpeed + TooFast || std::abs(speed) < Standing;
}

// Cars have paint, wheels that turn and tail lights, and move smoothly.
class CarLooks : public SceneDrawer {
    void AddTo(MeshList&, const DrawnScene& scene) override {
        motion_.BeginFrame(scene.WorldTime, scene.Objects.Time.FixedStep);
    }
    const ComponentType* DressesEntitiesWith() const override { return &TypeOf<CarTag>(); }

    void Dress(const EntityManager& entities, Entity car, LocalToWorld& at, InstanceDraft& draft) override {
        motion_.Smooth(car, at);
        if (!draft.IsPainted() && !entities.Has<MeshTint>(car))
            draft.Paint(UsualPaint(draft.Mesh(), static_cast<uint32_t>(car.Index)));
        if (const auto* wheels = entities.TryGet<CarWheelsComponent>(car)) {
            draft.Set(StandardValue::WheelTurn, wheels->Spin);
            draft.Set(StandardValue::Steering, wheels->Steering);
        }
        const auto* speed = entities.TryGet<SpeedComponent>(car);
        const auto* movement = entities.TryGet<TrafficMovementComponent>(car);
        if (speed && movement && IsBraking(speed->Value, movement->TargetSpeed)) draft.Set(StandardValue::Braking, 1);
    }

    SmoothMotion motion_;
};
SCENE_DRAWER(CarLooks);

}  // namespace

}  // namespace city
