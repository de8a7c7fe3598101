#include "city/view/CityView.h"

#include "city/ground/Components.h"
#include "city/traffic/Components.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

namespace city {

void SmoothMotion::BeginFrame(double now, float step) {
    if (frame_ == 0) {  // the steps began at 0, when nobody looked yet
        const double length = static_cast<double>(step);
        steps_ = FixedSteps(std::floor(now / length - 1) * length);
    }
    const double last = steps_.Elapsed();
    int count = 0;
    while (steps_.Next(now, step)) ++count;
    if (count > 0) {
        ++frame_;
        lastStep_ = last;
    }
    const double latest = steps_.Elapsed();
    share_ =
        latest > lastStep_ ? std::clamp(static_cast<float>((now - step - lastStep_) / (latest - lastStep_)), 0.0f, 1.0f) : 1;
}

SmoothMotion::Place SmoothMotion::At(Entity entity, const Place& latest) {
    constexpr float Jump = 5;  // metres in a frame: it did not drive there
    const auto index = static_cast<size_t>(entity.Index);
    if (index >= tracks_.size()) tracks_.resize(index + 1 + index / 2);
    Track& track = tracks_[index];
    if (track.Version != entity.Version || track.Frame + 1 < frame_ ||
        DistanceSquared(track.Latest.Position, latest.Position) > Jump * Jump) {
        track = {entity.Version, frame_, latest, latest};
    } else if (track.Frame != frame_) {
        track = {entity.Version, frame_, track.Latest, latest};
    }
    // The two directions are nearly the same: the straight way between them will do.
    const Quat& last = track.Last.Rotation;
    const Quat near = Dot(last, latest.Rotation) < 0 ? -last : last;
    return {Lerp(track.Last.Position, track.Latest.Position, share_),
            Normalized(near * (1 - share_) + track.Latest.Rotation * share_)};
}

namespace {

// Nobody told a car its colour: then it is one that people buy.
std::array<uint8_t, 4> PaintOf(Entity car, MeshId model) {
    constexpr Color Bought[] = {Rgb(0xE4E4E0), Rgb(0xE4E4E0), Rgb(0x26292D), Rgb(0x3B3F45), Rgb(0xA9AEB3),
                                Rgb(0xA9AEB3), Rgb(0x8F1D22), Rgb(0xC23B2E), Rgb(0x24487E), Rgb(0x3F78B5),
                                Rgb(0x2C5E48), Rgb(0xC9B48A), Rgb(0x7A4B2C)};
    if (model == MeshNamed("Taxi")) return PackTint(Rgb(0xF2C230));
    if (model == MeshNamed("Bus")) return PackTint(Rgb(0xC8402E));
    return PackTint(Bought[static_cast<uint32_t>(car.Index) * 2654435761u / 256 % std::size(Bought)]);
}

}  // namespace

void CityView::AddLayout(MeshList& list, EntityManager& entities) {
    const auto* reference = entities.TrySingle<CityLayoutReference>();
    if (!reference) return layout_.reset();
    if (!layout_ || layout_->Layout() != reference->Layout) layout_.emplace(reference->Layout);
    layout_->AddTo(list, entities);
}

void CityView::AddTo(MeshList& list, EntityManager& entities, double now, float step) {
    AddLayout(list, entities);
    Query<const LocalToWorld, const MeshReference, Maybe<const MeshTint>, Absent<CarTag>> others(entities);
    others.Each([&](const LocalToWorld& at, const MeshReference& look, const MeshTint* tint) {
        list.Add(look.Mesh, InstanceOf(at, look, tint));
    });
    motion_.BeginFrame(now, step);
    AddCars(list, entities);
}

void CityView::AddCars(MeshList& list, EntityManager& entities) {
    Query<const LocalToWorld, const MeshReference, Maybe<const MeshTint>, Maybe<const CarWheelsComponent>,
          Maybe<const SpeedComponent>, Maybe<const TrafficMovementComponent>, On<CarTag>>
        cars(entities);
    cars.Each([&](Entity car, const LocalToWorld& at, const MeshReference& look, const MeshTint* tint,
                  const CarWheelsComponent* wheels, const SpeedComponent* speed, const TrafficMovementComponent* movement) {
        constexpr float Braking = 0.4f;  // metres a second above what the driver wants, or standing
        MeshInstance instance = InstanceOf(at, look, tint);
        if (!tint) instance.Tint = PaintOf(car, look.Mesh);
        const SmoothMotion::Place place = motion_.At(car, {at.Position, at.Rotation});
        instance.Position = place.Position;
        instance.Rotation = place.Rotation;
        if (wheels) {
            instance.WheelTurn = wheels->Spin;
            instance.Steering = wheels->Steering;
        }
        if (speed && movement && (speed->Value > movement->TargetSpeed + Braking || std::abs(speed->Value) < 0.1f))
            instance.Light[1] = 255;
        list.Add(look.Mesh, instance);
    });
}

}  // namespace city
