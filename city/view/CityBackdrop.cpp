// The picture behind pages: the middle of a small city that is laid out for it, and in which nothing runs.
#include "city/road/CityRoads.h"
#include "city/road/Path.h"
#include "city/road/RoadParent.h"
#include "city/vehicles/CarPaint.h"
#include "city/view/LayoutView.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/render/Backdrop.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

#include <ranges>

namespace city {

namespace {

constexpr CityRoadsPlan Roads{.Columns = 7, .Rows = 7, .Lanes = 2};
constexpr MeshId Models[] = {MeshNamed("Saloon"), MeshNamed("Hatchback"), MeshNamed("Estate"),
                             MeshNamed("Taxi"),   MeshNamed("Pickup"),    MeshNamed("Van")};

// From above the highest roof, down on the crossing in the middle of the city.
Camera LookAt(const CityLayout& layout, float aspect) {
    constexpr float Clearance = 20, Turn = 4, Down = 22;  // metres; degrees off the street
    const float height = std::ranges::max(layout.Blocks | std::views::transform(&BlockLayout::Height)) + Clearance;
    const Quat rotation = LookRotation(-Normalized(layout.Sights.Street), Up) * FromEuler({Down, Turn, 0});
    const Vec3 ahead = rotation * Forward;
    return {.Position = layout.Sights.Crossing + ahead * (height / ahead.y),
            .Rotation = rotation,
            .FieldOfView = 45,
            .Aspect = aspect,
            .Near = 5,
            .Far = 6000};
}

class CityBackdrop final : public Backdrop {
public:
    // On a peer of its own, so that the game's scenes, assets and random numbers stay as they are.
    CityBackdrop() {
        const std::string content = Assets::Root();
        Peer builder("Backdrop");
        const Peer::Scope as(builder);
        Assets::SetRoot(content);
        Stage stage(StageMode::Editing);
        RoadParent& segments = LayCityRoads(stage, Roads);
        segments.ConnectSegments();
        SceneObject* roads = &segments.Owner();
        layout_.emplace(MakeRecord(CityLayout::Of({&roads, 1}).value()));
        for (const MeshRenderer* part : roads->GetAllInChildren<MeshRenderer>())  // the traffic lights
            things_.push_back({part->SharedMesh(), Placement::Of(part->Owner()), part->tint});
        for (const Thing& lamp : layout_->Layout()->Lamps)
            things_.push_back({MeshNamed("StreetLamp"), Placement::Of(lamp.Position, lamp.Rotation), Color()});
        for (const Path* lane : roads->GetAllInChildren<Path>()) {
            if (lane->IsExternal()) AddCars(lane->StartPosition(), lane->EndPosition());
        }
    }

    void Fill(MeshList& list, float aspect) const override {
        list.Begin(LookAt(*layout_->Layout(), aspect));
        layout_->AddAllTo(list);
        for (const auto& [mesh, place, paint] : things_) {
            InstanceDraft draft(list, mesh);
            draft.Paint(paint);
            draft.AddAt(place);
        }
        list.Finish();
    }

private:
    struct Piece {
        MeshId Mesh;
        Placement Place;
        Color Paint;
    };

    void AddCars(const Vec3& from, const Vec3& to) {
        constexpr float LeastGap = 7, WidestGap = 30;  // metres, from middle to middle
        const Vec3 ahead = Normalized(to - from);
        for (float left = Distance(from, to) - LeastGap; left > 0; left -= random_.NextFloat(LeastGap, WidestGap)) {
            const MeshId model = Models[random_.NextInt(0, std::size(Models))];
            const Color paint = UsualPaint(model, static_cast<uint32_t>(things_.size()));
            things_.push_back({model, Placement::Of(from + ahead * left, LookRotation(ahead, Up)), paint});
        }
    }

    RandomGenerator random_ = RandomGenerator::FromIndex(1);
    std::optional<LayoutView> layout_;
    std::vector<Piece> things_;
};
BACKDROP(CityBackdrop);

}  // namespace

}  // namespace city
