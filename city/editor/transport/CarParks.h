#pragma once

#include "city/road/ParkingLineBuilder.h"
#include "city/transport/TrafficAreaAuthoring.h"

namespace city {

// That of the node, or else the nearest one. Null: there is none within 400 m.
TrafficAreaAuthoring* CarParkNear(const TrafficNode& node);
// After a line was edited: its new places take the roles of those that went.
void RefillCarParks(const ParkingLineData& line);
void WarnOfCarParks(const Stage& stage);  // to which no street leads

// Around a change of the roads. A car park finds its entrance again, and its places where their street was cut. It goes with
// the last one.
class CarParksInChange {
public:
    explicit CarParksInChange(const Stage& stage);
    void Mend();

private:
    struct CarPark {
        Ref<TrafficAreaAuthoring> Area;
        std::vector<Vec3> Places;
    };
    void FindPlacesAgain(const CarPark& carPark) const;

    const Stage& stage_;
    std::vector<CarPark> before_;
};

}  // namespace city
