#include "city/ground/Furnisher.h"

#include "city/ground/KeepFree.h"
#include "city/ground/Walkways.h"
#include "city/ground/furnishing/FreeGround.h"
#include "city/road/TrafficLightObject.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

constexpr float SamePlace = 0.3f;  // nodes that would be nearer to each other are not made

// Where `from` lists `to`, it lists `middle` instead, and `middle` lists `to`. A one-way link stays one.
void LeadThrough(PedestrianNode& from, PedestrianNode& middle, PedestrianNode& to, bool isOneWay) {
    if (!from.TryToRemoveNode(&to)) return;
    for (const auto& [node, next] : {std::pair(&from, &middle), std::pair(&middle, &to)}) {
        node->AddNode(next);
        if (!isOneWay) continue;
        node->AddConnectionData(next);
        node->TryToGetConnectionData(next)->Oneway = true;
    }
}

// Whether somebody who comes from a place gets onto the walkway there, and not under the bridge that carries it.
bool LeadsOnto(const Vec3& walkway, const Vec3& place, const Terrain& terrain) {
    constexpr float Step = 0.5f, Same = 0.5f;  // metres along and up
    const int steps = 1 + static_cast<int>(Length(Flat(walkway - place)) / Step);
    float height = place.y;
    for (int i = 1; i <= steps; ++i) {
        const Vec3 next = Lerp(place, walkway, static_cast<float>(i) / static_cast<float>(steps));
        height = terrain.HeightUnder({next.x, height, next.z});
    }
    return std::abs(height - terrain.HeightUnder(walkway)) < Same;
}

}  // namespace

struct Furnisher::Inside {
    const CityLayout* Layout = nullptr;
    FreeGround Ground;
    std::vector<Walkway> Walkways;
    city::Lines Lines;  // of the walkways
    Ref<SceneObject> Parent;

    void Add(const Walkway& walkway) {
        Walkways.push_back(walkway);
        Lines.Add(walkway.Line());
    }

    // A clear way may be longer than the shortest one.
    std::optional<PlaceAtLine> FindClearJunction(const Vec3& point, Avoiding avoiding) const {
        constexpr float LongestDetour = 30;  // metres
        const std::optional<PlaceAtLine> nearest = FindJunction(point, INFINITY, Avoiding::Nothing);
        return nearest ? FindJunction(point, nearest->Distance + LongestDetour, avoiding) : std::nullopt;
    }

    std::optional<PlaceAtLine> FindJunction(const Vec3& point, float within, Avoiding avoiding) const {
        const Terrain* hills = Layout && Layout->Terrain && avoiding != Avoiding::Nothing ? &*Layout->Terrain : nullptr;
        return Lines.FindNearest(FromAbove(point), within, [&](const PlaceAtLine& place) {
            const Walkway& walkway = Walkways[place.Line];
            if (!walkway.From || !walkway.To || !walkway.From->ConnectedTo(*walkway.To)) return false;  // a part took it away
            return Ground.IsClear({FromAbove(point), Lines[place.Line].At(place.Metres)}, avoiding) &&
                   (!hills || LeadsOnto(PointAt(place), point, *hills));
        });
    }

    Vec3 PointAt(const PlaceAtLine& place) const {
        const Walkway& walkway = Walkways[place.Line];
        const float length = std::max(walkway.Line().Length(), SamePlace);
        return Lerp(walkway.From->Owner().Position(), walkway.To->Owner().Position(), place.Metres / length);
    }

    void Split(size_t index, PedestrianNode& middle) {
        PedestrianNode &from = *Walkways[index].From, &to = *Walkways[index].To;
        const bool isOneWay = from.IsOneWayConnection(to);
        LeadThrough(from, middle, to, isOneWay);
        LeadThrough(to, middle, from, /*isOneWay=*/false);
        Walkways[index].To = middle;
        Lines.Shorten(index, Walkways[index].Line().To);
        Add({middle, to});
    }

    // The node at a place of a walkway: one of its ends, or a new one that splits it. People on their way to or from the
    // point pass all corners.
    PedestrianNode& NodeAt(const PlaceAtLine& place, Vec2 point) {
        const Walkway walkway = Walkways[place.Line];
        const float length = walkway.Line().Length();
        if (place.Metres < SamePlace) return *walkway.From;
        if (place.Metres > length - SamePlace) return *walkway.To;

        SceneObject& object = Parent->GetStage().Create("Junction", Parent.Get());
        object.SetPosition(PointAt(place));
        PedestrianNode& junction = object.Add<PedestrianNode>();
        const float widest = std::min(walkway.From->maxPathWidth, walkway.To->maxPathWidth);
        junction.maxPathWidth = Ground.RoomAtEnd({point, FromAbove(object.Position())}, widest);
        Split(place.Line, junction);
        return junction;
    }
};

Footprint Spot::Area() const { return {FromAbove(Position), FromAbove(Rotation * Right), Size * 0.5f}; }

Furnisher::Furnisher(const CityLayout* layout, std::span<SceneObject* const> roots, SceneObject& parent)
    : inside_(std::make_unique<Inside>()) {
    constexpr float PostRadius = 0.2f, CrosswalkHalfWidth = 2;
    inside_->Parent = parent;
    FreeGround& ground = inside_->Ground;
    inside_->Layout = layout;
    if (layout) ground.Add(*layout);
    for (const Footprint& area : KeepFree::AreasIn(roots)) ground.Reserve(area);
    for (const SceneObject* root : roots) {
        for (const TrafficLightObject* post : root->GetAllInChildren<TrafficLightObject>())
            ground.AddObstacle({.Center = FromAbove(post->Owner().Position()), .Half = {PostRadius, PostRadius}});
    }
    for (const Walkway& walkway : FindWalkways(roots)) {
        if (walkway.IsCrosswalk) ground.Reserve(Footprint::Around(walkway.Line(), 0).Grown(CrosswalkHalfWidth));
        else inside_->Add(walkway);
    }
}

Furnisher::~Furnisher() = default;

// Benches would sink into it. One also lies below each bridge.
static bool IsOnBank(const Footprint& area, const CityLayout& layout) {
    constexpr float SteepestStreet = 0.3f;  // metres up for each metre along
    const auto slope = [&](Vec2 half) {
        const float rise = layout.HeightAt(area.At(half.x, half.y)) - layout.HeightAt(area.At(-half.x, -half.y));
        return std::abs(rise) / (2 * LengthOf(half));
    };
    return layout.HasBridgeAt(area.Center) || std::max(slope({area.Half.x, 0}), slope({0, area.Half.y})) > SteepestStreet;
}

std::optional<Spot> Furnisher::TakeSpot(const SpotRequest& request) {
    std::optional<Spot> spot = inside_->Ground.Take(request);
    const CityLayout* layout = inside_->Layout;
    while (spot && layout && IsOnBank(spot->Area(), *layout)) spot = inside_->Ground.Take(request);
    if (spot && layout) spot->Position.y = layout->HeightAt(FromAbove(spot->Position));
    return spot;
}

bool Furnisher::CanReachWalkway(const Vec3& place) const {
    return inside_->FindClearJunction(place, Avoiding::Obstacles).has_value();
}

bool Furnisher::JoinToWalkway(PedestrianNode& node) {
    const Vec3 point = node.Owner().Position();
    const std::optional<PlaceAtLine> nearest = inside_->FindJunction(point, INFINITY, Avoiding::Nothing);
    if (!nearest) {
        Log::Error("{}: the city has no walkway to join this node to", node.Name());
        return false;
    }
    std::optional<PlaceAtLine> clear = inside_->FindClearJunction(point, Avoiding::ObstaclesAndSpots);
    if (!clear) clear = inside_->FindClearJunction(point, Avoiding::Obstacles);
    const PlaceAtLine place = clear.value_or(*nearest);
    node.GenerateId();
    // People who walk by would have to sit down on a bench that lay in their way.
    if (place.Distance < SamePlace && node.pedestrianNodeType == PedestrianNodeType::Default) {
        inside_->Split(place.Line, node);
        return true;
    }
    PedestrianNode& junction = inside_->NodeAt(place, FromAbove(point));
    node.AddConnection(&junction);
    inside_->Ground.Reserve(Footprint::Around(Walkway{node, junction}.Line(), FreeGround::WayHalfWidth));
    return true;
}

}  // namespace city
