#include "city/editor/roads/ParkedStreets.h"

#include "city/road/ParkingLineBuilder.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/Stage.h"

namespace city {

void MendParkedStreets(const Stage& stage) {
    for (ParkingLineBuilder* parking : stage.FindAll<ParkingLineBuilder>()) {
        for (int line = static_cast<int>(parking->lineDatas.size()) - 1; line >= 0; --line) {
            const auto& places = parking->lineDatas[line].LineData;
            if (std::ranges::none_of(places, [](const Ref<TrafficNode>& place) { return static_cast<bool>(place); }))
                parking->ClearParkingLine(line);  // they went one by one
        }
        auto* street = parking->Owner().Get<RoadSegmentCreator>();
        if (!street || parking->parkingBuilderMode || !parking->lineDatas.empty()) continue;
        street->drawnStreet.TakeUpAgain();
        DestroyNow(parking);
    }
}

}  // namespace city
