/*
 * Finishes or gives up drafts of parking rows, and clears away what parking leaves behind on a
 * street. Giving up the drafts of a whole stage ends in MendParkedStreets, which removes empty
 * rows and then builders without any.
 */
#include "city/editor/roads/ParkedStreets.h"

#include "city/editor/transport/CarParks.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

// The builder still being in its mode after CreateParkingLine is the sign of failure. Otherwise
// the new row is the last one.
TrafficNode* FinishDraft(ParkingLineBuilder& parking) {
    parking.CreateParkingLine();
    if (parking.parkingBuilderMode) return nullptr;
    RefillCarParks(parking.lineDatas.back());
    return parking.lineDatas.back().LineData.front().Get();
}

void GiveUpDraft(ParkingLineBuilder& parking) {
    if (parking.PutLineBack()) RefillCarParks(parking.lineDatas.back());
    else parking.DiscardDraft();
}

std::vector<std::string> GiveUpDrafts(const Stage& stage) {
    std::vector<std::string> lost;
    bool hasDrafts = false;
    for (ParkingLineBuilder* parking : stage.FindAll<ParkingLineBuilder>()) {
        if (!parking->parkingBuilderMode) continue;
        // Empty means the draft is a new row and not an old one under edit, so only then is there
        // a loss to report.
        if (parking->editedLine.empty()) {
            lost.push_back(
                fmt::format("{}: the draft of parking places is gone, since a road has moved.", PathInScene(*parking)));
        }
        GiveUpDraft(*parking);
        hasDrafts = true;
    }
    if (hasDrafts) MendParkedStreets(stage);
    return lost;
}

void MendParkedStreets(const Stage& stage) {
    for (ParkingLineBuilder* parking : stage.FindAll<ParkingLineBuilder>()) {
        // From the back, so that clearing a row cannot shift one that is still to be checked.
        for (int line = static_cast<int>(parking->lineDatas.size()) - 1; line >= 0; --line) {
            const auto& places = parking->lineDatas[line].LineData;
            if (std::ranges::none_of(places, [](const Ref<TrafficNode>& place) { return static_cast<bool>(place); }))
                parking->ClearParkingLine(line);  // they went one by one
        }
        auto* street = parking->Owner().Get<RoadSegmentCreator>();
        // A builder with a draft stays even without rows, as the draft still needs it.
        if (!street || parking->parkingBuilderMode || !parking->lineDatas.empty()) continue;
        street->drawnStreet.TakeUpAgain();
        DestroyNow(parking);
    }
}

}  // namespace city
