#pragma once

#include "city/ground/Furnisher.h"
#include "city/ground/furnishing/Lines.h"

#include <array>

namespace city {

// What a way keeps clear of.
enum class Avoiding : uint8_t { Nothing, Obstacles, ObstaclesAndSpots };

// What is taken of a city's ground, and the edges along which spots lie.
class FreeGround {
public:
    static constexpr float WayHalfWidth = 0.3f;  // of the way from a spot to a walkway

    void Add(const CityLayout& layout);
    void AddObstacle(const Footprint& footprint) { obstacles_.Add(footprint); }  // blocks spots and ways
    void Reserve(const Footprint& footprint) { reserved_.Add(footprint); }       // blocks spots only

    std::optional<Spot> Take(const SpotRequest& request);
    // Whether a walker gets from one end to the other. The spot in which the way begins does not count.
    bool IsClear(const Edge& way, Avoiding avoiding) const;
    // How far aside of the way's end walkers may aim, up to the widest, and still get round all corners.
    float RoomAtEnd(const Edge& way, float widest) const;

private:
    void AddKerbs(const CityLayout& layout);
    void AddWalls(const CityLayout& layout);
    void AddLawns(const CityLayout& layout);
    void AddObstacles(const CityLayout& layout);
    void ReserveBorders(const CityLayout& layout);
    Lines& BordersOf(SpotKind kind) { return borders_[static_cast<size_t>(kind)]; }

    std::array<Lines, 3> borders_;  // by the kind of spot; spots lie to their left
    FootprintGrid obstacles_, reserved_, spots_;
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
};

}  // namespace city
