#include "city/pedestrians/benches/BenchUtils.h"

#include "city/road/PedestrianNodeSettings.h"

namespace city {

namespace {

Vec3 PlaceInRow(int seat, const NodeSeatSettingsComponent& bench) {
    return PedestrianBenchPositionHelper::GetSeatPosition(seat, bench.SeatsCount, bench.SeatOffset, bench.InitialPosition,
                                                          bench.BaseOffset, bench.InitialRotation);
}

// Frees the first seat that `from` holds, for `to`.
std::optional<int> HandOver(EntityManager& entities, Entity bench, Entity from, Entity to) {
    if (!entities.Has<BenchSeatElement>(bench)) return std::nullopt;
    const auto seats = entities.Buffer<BenchSeatElement>(bench);
    const auto seat = std::ranges::find(seats, from, &BenchSeatElement::Seat);
    if (seat == seats.end()) return std::nullopt;
    seat->Seat = to;
    return static_cast<int>(seat - seats.begin());
}

}  // namespace

std::optional<int> BenchUtils::EnterAnySeat(EntityManager& entities, Entity bench, Entity pedestrian) {
    auto* places = entities.TryEdit<NodeCapacityComponent>(bench);
    if (!places || !places->IsAvailable()) return std::nullopt;
    const std::optional<int> seat = HandOver(entities, bench, Entity(), pedestrian);
    if (seat) places->Enter();
    return seat;
}

bool BenchUtils::GetOut(EntityManager& entities, Entity bench, Entity pedestrian) {
    if (!HandOver(entities, bench, pedestrian, Entity())) return false;
    entities.Edit<NodeCapacityComponent>(bench).Leave();
    return true;
}

Vec3 BenchUtils::GetSeatPosition(int seat, const NodeSeatSettingsComponent& bench) {
    const Vec3 place = PlaceInRow(seat, bench);
    return {place.x, bench.InitialPosition.y + bench.SeatHeight, place.z};
}

Vec3 BenchUtils::GetEnterPosition(int seat, const NodeSeatSettingsComponent& bench) {
    return PlaceInRow(seat, bench) + bench.InitialRotation * (Forward * bench.EnterSeatOffset);
}

}  // namespace city
