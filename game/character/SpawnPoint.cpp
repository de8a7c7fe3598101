#include "game/character/SpawnPoint.h"

#include "engine/base/Random.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace game {

COMPONENT(SpawnPoint) {
    field("grouping", &SpawnPoint::grouping).Help("-1: only for those who take any");
    field("radius", &SpawnPoint::radius).Range(0, 100).Unit("m").Help("Around it, in which they may stand");
    field("freeRadius", &SpawnPoint::freeRadius).Range(0, 100).Unit("m").Help("In which no other character may stand");
    field("quietRadius", &SpawnPoint::quietRadius)
        .Range(0, 100)
        .Unit("m")
        .Help("With an enemy in it, the point is taken only where no other has them further away");
}

std::vector<SpawnPoint*> SpawnPoint::FindAll(int grouping) {
    std::vector<SpawnPoint*> points = Stage::Current().FindAll<SpawnPoint>();
    std::erase_if(
        points, [&](const SpawnPoint* point) { return !point->Enabled() || (grouping != -1 && point->grouping != grouping); });
    return points;
}

// Those who may begin anywhere are enemies. So each place is the farthest from all before it.
static void SpreadOut(std::vector<SpawnPlacement>& places) {
    for (size_t next = 1; next < places.size(); ++next) {
        const auto room = [&](const SpawnPlacement& place) {
            float nearest = INFINITY;
            for (size_t i = 0; i < next; ++i) nearest = std::min(nearest, Distance(places[i].Position, place.Position));
            return nearest;
        };
        const auto farthest = std::ranges::max_element(places.begin() + static_cast<ptrdiff_t>(next), places.end(), {}, room);
        std::swap(places[next], *farthest);
    }
}

std::vector<SpawnPlacement> SpawnPoint::Shuffled(int grouping, int seed) {
    std::vector<SpawnPlacement> places;
    for (const SpawnPoint* point : FindAll(grouping))
        places.push_back({point->Owner().Position(), AngleAxis(point->Owner().EulerAngles().y, Up)});
    RandomGenerator random = RandomGenerator::FromIndex(seed);
    for (int left = static_cast<int>(places.size()); left > 1; --left)
        std::swap(places[left - 1], places[random.NextInt(0, left)]);
    if (grouping == -1) SpreadOut(places);
    return places;
}

// Who may come back anywhere belongs to no team, and everybody else is an enemy.
std::optional<SpawnPlacement> SpawnPoint::FindPlacement(const SceneObject* spawning, int grouping,
                                                        std::optional<uint32_t> enemies) {
    if (!enemies) enemies = grouping == -1 ? Layers::MaskOf({"Character", "Enemy"}) : Layers::MaskOf("Enemy");
    std::vector<SpawnPoint*> points = FindAll(grouping);
    std::optional<SpawnPlacement> best;
    float farthest = -1;
    while (!points.empty() && farthest < INFINITY) {
        const auto drawn = points.begin() + SharedRandom().NextInt(0, static_cast<int>(points.size()));
        const std::optional<SpawnPlacement> place = (*drawn)->Placement(spawning);
        const float distance = place ? (*drawn)->DistanceToEnemy(spawning, *enemies) : -1;
        if (distance > farthest) {
            farthest = distance;
            best = place;
        }
        points.erase(drawn);
    }
    return best;
}

static bool IsSomebodyElse(const Collider* met, const SceneObject* spawning) {
    return !spawning || (&met->Owner() != spawning && !met->Owner().IsBelow(*spawning));
}

float SpawnPoint::DistanceToEnemy(const SceneObject* spawning, uint32_t enemies) const {
    float nearest = INFINITY;
    if (quietRadius <= 0) return nearest;
    const auto met =
        OverlapSphere(Owner().Position() + Up, quietRadius, {.Layers = enemies, .Triggers = false, .WorldOf = &Owner()});
    for (const Collider* other : met) {
        if (IsSomebodyElse(other, spawning))
            nearest = std::min(nearest, Distance(Owner().Position(), other->Owner().Position()));
    }
    return nearest;
}

std::optional<SpawnPlacement> SpawnPoint::Placement(const SceneObject* spawning) const {
    constexpr int Attempts = 5;
    const QueryFilter characters{.Layers = Layers::MaskOf({"Character", "Enemy"}), .Triggers = false, .WorldOf = &Owner()};
    for (int attempt = 0; attempt < (radius > 0 ? Attempts : 1); ++attempt) {
        const float turn = SharedRandom().NextFloat(0, 360), share = std::sqrt(SharedRandom().NextFloat());
        const Vec3 place = Owner().Position() + AngleAxis(turn, Up) * Forward * (radius * share);
        const auto others = OverlapSphere(place + Up * (freeRadius + 0.05f), freeRadius, characters);
        if (std::ranges::none_of(others, [&](const Collider* other) { return IsSomebodyElse(other, spawning); }))
            return SpawnPlacement{place, AngleAxis(Owner().EulerAngles().y, Up)};
    }
    return std::nullopt;
}

}  // namespace game
