#pragma once

#include "city/City.h"

#include <string>
#include <vector>

namespace engine {
class Stage;
}

namespace city {

class ParkingLineBuilder;
class TrafficNode;

// Makes a row of it, and gives its first place. Null, after a line in the log: there is room for none.
TrafficNode* FinishDraft(ParkingLineBuilder& parking);
// A line that was being edited is not lost when something else is begun.
void GiveUpDraft(ParkingLineBuilder& parking);
// Before roads are dragged: a street with a draft has no line that it could be led along. Gives a line for each new row that is
// lost by it, unless the drag is refused.
std::vector<std::string> GiveUpDrafts(const Stage& stage);

// After a change: a street whose last parking place is gone is a drawn street again, unless its lanes were made one by one.
void MendParkedStreets(const Stage& stage);

}  // namespace city
