#include "city/traffic/Components.h"
#include "city/view/SmoothMotion.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/render/SceneView.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

// Nobody told a car its colour: then it is one that people buy.
Color PaintOf(Entity car, MeshId model) {
    constexpr Color Bought[] = {Rgb(0xE4E4E0), Rgb(0xE4E4E0), Rgb(0x26292D), Rgb(0x3B3F45), Rgb(0xA9AEB3),
                                Rgb(0xA9AEB3), Rgb(0x8F1D22), Rgb(0xC23B2E), Rgb(0x24487E), Rgb(0x3F78B5),
                                Rgb(0x2C5E48), Rgb(0xC9B48A), Rgb(0x7A4B2C)};
    if (model == MeshNamed("Taxi")) return Rgb(0xF2C230);
    if (model == MeshNamed("Bus")) return Rgb(0xC8402E);
    return Bought[static_cast<uint32_t>(car.Index) * 2654435761u / 256 % std::size(Bought)];
}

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
        const SmoothMotion::Place place = motion_.At(car, {at.Position, at.Rotation});
        at.Position = place.Position;
        at.Rotation = place.Rotation;
        if (!draft.IsPainted() && !entities.Has<MeshTint>(car)) draft.Paint(PaintOf(car, draft.Mesh()));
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
